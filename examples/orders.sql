-- The sample database of ./run.
CREATE TABLE customer (
  id INTEGER PRIMARY KEY,
  name VARCHAR(80) NOT NULL,
  city VARCHAR(60)
);
CREATE TABLE "order" (
  id INTEGER PRIMARY KEY,
  customer_id INTEGER NOT NULL REFERENCES customer (id),
  placed_on DATE NOT NULL,
  paid BOOLEAN NOT NULL DEFAULT 0
);
CREATE TABLE order_line (
  order_id INTEGER NOT NULL REFERENCES "order" (id),
  position INTEGER NOT NULL,
  article VARCHAR(80) NOT NULL,
  quantity INTEGER NOT NULL,
  price DECIMAL(10, 2) NOT NULL,
  PRIMARY KEY (order_id, position)
);
CREATE UNIQUE INDEX customer_name ON customer (name);
CREATE VIEW open_order AS SELECT id, customer_id, placed_on FROM "order" WHERE NOT paid;

INSERT INTO customer VALUES (1, 'Anna Berg', 'Oslo'), (2, 'Café Zoë', 'Gent'), (3, 'Wu Lin', NULL);
INSERT INTO "order" VALUES (1, 1, '2026-01-12', 1), (2, 2, '2026-02-03', 0), (3, 2, '2026-02-17', 0);
INSERT INTO order_line VALUES (1, 1, 'Lamp', 2, 39.90), (2, 1, 'Chair', 4, 84.50), (2, 2, 'Table', 1, 410.00),
                              (3, 1, 'Cup', 12, 3.25);
