ALTER TABLE `versions` ADD `is_favorite` integer DEFAULT false NOT NULL;--> statement-breakpoint
ALTER TABLE `versions` ADD `note` text;
