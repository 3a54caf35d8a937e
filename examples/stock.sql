-- The second sample database of ./run: what the warehouse knows of the articles that orders name.
CREATE TABLE article (
  name VARCHAR(80) PRIMARY KEY,
  shelf VARCHAR(10) NOT NULL,
  in_stock INTEGER NOT NULL
);
INSERT INTO article VALUES ('Chair', 'B2', 3), ('Cup', 'A1', 140), ('Lamp', 'C7', 9), ('Table', 'B1', 0);
