/**
 * One row for each table, view, enum, policy, function and trigger of the public schema; `data` is JSON text. The
 * hundreds of functions that an extension may bring are left out: models know them.
 */
export const supabaseSchemaContextSql = `
SELECT 'tables' AS result_type, json_build_object(
  'name', t.table_name,
  'description', obj_description(c.oid, 'pg_class'),
  'rls_enabled', c.relrowsecurity,
  'columns', COALESCE((
    SELECT json_agg(json_build_object(
      'column_name', column_name,
      'data_type', CASE WHEN data_type IN ('USER-DEFINED', 'ARRAY') THEN udt_name ELSE data_type END,
      'is_nullable', is_nullable,
      'column_default', COALESCE(
        column_default,
        'GENERATED ' || identity_generation || ' AS IDENTITY',
        'GENERATED ALWAYS AS (' || generation_expression || ')'
      )
    ) ORDER BY ordinal_position)
    FROM information_schema.columns
    WHERE table_schema = 'public' AND table_name = t.table_name
  ), '[]'),
  'constraints', (
    SELECT json_agg(pg_get_constraintdef(oid) ORDER BY contype DESC, conname)
    FROM pg_constraint WHERE conrelid = c.oid AND contype IN ('p', 'u', 'f', 'c')
  )
)::text AS data
FROM information_schema.tables t
JOIN pg_class c ON c.relname = t.table_name AND c.relnamespace = 'public'::regnamespace
WHERE t.table_schema = 'public'

UNION ALL SELECT 'views', json_build_object(
  'name', c.relname,
  'options', c.reloptions,
  'query', pg_get_viewdef(c.oid)
)::text
FROM pg_class c
WHERE c.relnamespace = 'public'::regnamespace AND c.relkind IN ('v', 'm')

UNION ALL SELECT 'enums', json_build_object(
  'name', t.typname,
  'labels', json_agg(e.enumlabel ORDER BY e.enumsortorder)
)::text
FROM pg_type t
JOIN pg_enum e ON e.enumtypid = t.oid
WHERE t.typnamespace = 'public'::regnamespace
GROUP BY t.typname

UNION ALL SELECT 'policies', json_build_object(
  'name', p.polname,
  'table', c.relname,
  'command', CASE p.polcmd
    WHEN 'r' THEN 'SELECT' WHEN 'w' THEN 'UPDATE' WHEN 'a' THEN 'INSERT' WHEN 'd' THEN 'DELETE'
    ELSE p.polcmd::text END,
  'permissive', p.polpermissive,
  'using_clause', pg_get_expr(p.polqual, p.polrelid),
  'with_check_clause', pg_get_expr(p.polwithcheck, p.polrelid)
)::text
FROM pg_policy p
JOIN pg_class c ON c.oid = p.polrelid
WHERE c.relnamespace = 'public'::regnamespace

UNION ALL SELECT 'functions', json_build_object(
  'name', p.proname,
  'description', obj_description(p.oid, 'pg_proc'),
  'arguments', pg_get_function_arguments(p.oid),
  'return_type', pg_get_function_result(p.oid),
  'language', l.lanname,
  'volatility', CASE p.provolatile WHEN 'i' THEN 'IMMUTABLE' WHEN 's' THEN 'STABLE' ELSE 'VOLATILE' END,
  'source_code', pg_get_functiondef(p.oid)
)::text
FROM pg_proc p
JOIN pg_language l ON l.oid = p.prolang
WHERE p.pronamespace = 'public'::regnamespace AND p.prokind = 'f' AND NOT EXISTS (
  SELECT FROM pg_depend WHERE classid = 'pg_proc'::regclass AND objid = p.oid AND deptype = 'e'
)

UNION ALL SELECT 'triggers', json_build_object(
  'name', t.trigger_name,
  'table', t.event_object_table,
  'timing', t.action_timing,
  'event', t.event_manipulation,
  'action_statement', t.action_statement,
  'function_name', p.proname
)::text
FROM information_schema.triggers t
JOIN pg_class c ON c.relname = t.event_object_table AND c.relnamespace = 'public'::regnamespace
JOIN pg_trigger g ON g.tgname = t.trigger_name AND g.tgrelid = c.oid
JOIN pg_proc p ON p.oid = g.tgfoid
WHERE t.trigger_schema = 'public'

ORDER BY result_type, data`;
