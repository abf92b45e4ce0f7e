ALTER TABLE `apps` ADD `is_favorite` integer DEFAULT false NOT NULL;
