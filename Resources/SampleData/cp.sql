-- The schema "cp" has one table of 1,000 invented employees. The data is the same in every build.
CREATE TABLE "employee.json"(
  employee_id BIGINT NOT NULL PRIMARY KEY,
  full_name CHARACTER VARYING(60),
  first_name CHARACTER VARYING(30),
  last_name CHARACTER VARYING(30),
  position_title CHARACTER VARYING(40),
  department_id INTEGER,
  birth_date DATE,
  hire_date TIMESTAMP,
  salary DOUBLE,
  supervisor_id BIGINT,
  works_remotely BOOLEAN);

WITH RECURSIVE
  number(n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM number WHERE n < 1000),
  first(names) AS (VALUES('["Ada","Ben","Chloé","David","Elif","Farid","Grace","Hugo","Inés","Jan","Keiko","Liam","Mona","Noah","Olga","Priya","Quentin","Rosa","Sven","Tara"]')),
  last(names) AS (VALUES('["Abbott","Bakker","Castillo","Dubois","Eriksen","Fischer","García","Hansen","Ivanova","Jensen","Kowalski","Lindström","Moreau","Novak","Okafor","Petrov","Quinn","Rossi","Schneider","Tanaka","Ueda","Vargas","Weber"]')),
  titles(names) AS (VALUES('["Store Manager","Buyer","Accountant","Cashier","Stock Clerk","Driver","Baker"]')),
  person AS (
    SELECT n, first.names ->> ('$[' || (n * 7 % 20) || ']') AS first_name,
      last.names ->> ('$[' || (n * 11 % 23) || ']') AS last_name,
      titles.names ->> ('$[' || CASE WHEN n <= 50 THEN 0 ELSE 1 + n % 6 END || ']') AS title
    FROM number, first, last, titles)
INSERT INTO "employee.json"
  SELECT n, first_name || ' ' || last_name, first_name, last_name, title, 1 + n % 12,
    date('1960-01-01', '+' || (n * 37 % 14600) || ' days'),
    strftime('%Y-%m-%d %H:%M:%f', '2002-03-01 09:00', '+' || (n * 53 % 7300) || ' days', '+' || (n % 8) || ' hours'),
    CASE WHEN n <= 50 THEN 4000 ELSE 1800 END + n * 17 % 1200 + n % 4 * 0.25,
    CASE WHEN n > 50 THEN 1 + n % 50 WHEN n > 1 THEN 1 END,
    n % 5 = 0
  FROM person;
