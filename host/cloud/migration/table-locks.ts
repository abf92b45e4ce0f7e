import { quoteLiteral } from "../schema-diff/names.ts";

/**
 * Returns a statement that takes all tables and views which the others need. The others name in quotes
 * what they change, as in "public"."notes", and as PostgreSQL does what they only refer to, as in
 * public.notes. A change to an index is one to its table. What drops a foreign key or a partition also
 * changes the table that it leads to.
 *
 * Whoever reads a view wants its tables next, so views come first. LOCK would take these tables as well,
 * and need more rights: a view is taken by giving it to its owner.
 */
export function takeTables(statements: string[]): string {
  return `DO ${quoteLiteral(`DECLARE
  statements text := ${quoteLiteral(statements.join("\n"))};
  views text;
  changed text;
  used text;
BEGIN
  WITH known AS (
    SELECT oid AS id, relkind, relowner, format('public.%I', relname) AS name,
      format('"public"."%s"', replace(relname, '"', '""')) AS quoted
    FROM pg_class WHERE relnamespace = to_regnamespace('public') AND pg_has_role(relowner, 'USAGE')
  ), named AS (
    SELECT *, strpos(statements, 'DROP TABLE ' || quoted) > 0 AS goes
    FROM known WHERE strpos(statements, quoted) > 0
  ), changes AS (
    SELECT id FROM named
    UNION SELECT indrelid FROM named JOIN pg_index ON indexrelid = id
    UNION SELECT inhparent FROM named JOIN pg_inherits ON inhrelid = id WHERE goes
    UNION SELECT confrelid FROM named JOIN pg_constraint ON conrelid = id AND contype = 'f'
      JOIN pg_attribute ON attrelid = id AND attnum = ANY (conkey)
    WHERE goes OR strpos(statements, format('DROP CONSTRAINT "%s"', replace(conname, '"', '""'))) > 0
      OR strpos(statements, format('DROP COLUMN "%s"', replace(attname, '"', '""'))) > 0
  ), needed AS (
    SELECT name, relkind, relowner, id IN (TABLE changes) AS changes
    FROM known WHERE id IN (TABLE changes) OR strpos(statements, name) > 0
  )
  SELECT string_agg(format('ALTER TABLE %s OWNER TO %I', name, pg_get_userbyid(relowner)), ';')
      FILTER (WHERE relkind IN ('v', 'm') AND changes),
    string_agg(name, ', ') FILTER (WHERE relkind IN ('r', 'p') AND changes),
    string_agg(name, ', ') FILTER (WHERE relkind IN ('r', 'p') AND NOT changes)
  INTO views, changed, used FROM needed;
  IF views IS NOT NULL THEN EXECUTE views; END IF;
  IF changed IS NOT NULL THEN EXECUTE 'LOCK TABLE ' || changed; END IF;
  IF used IS NOT NULL THEN EXECUTE 'LOCK TABLE ' || used || ' IN SHARE ROW EXCLUSIVE MODE'; END IF;
EXCEPTION WHEN query_canceled THEN
  RAISE lock_not_available USING MESSAGE = 'the tables are in use';
END`)}`;
}
