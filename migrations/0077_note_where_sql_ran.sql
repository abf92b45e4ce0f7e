ALTER TABLE `messages` ADD `sql_run` text;--> statement-breakpoint
ALTER TABLE `versions` ADD `neon_db_origin` text;