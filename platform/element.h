#pragma once

#include <tvplatform/element.h>
