ALTER TABLE `tasks` ADD `mission_slug` text;--> statement-breakpoint
ALTER TABLE `tasks` ADD `mission_milestone_id` text;--> statement-breakpoint
ALTER TABLE `tasks` ADD `bot_name` text;
