ALTER TABLE `apps` ADD `supabase_organization_slug` text;
