ALTER TABLE `planner_tasks` ADD `mission_slug` text;--> statement-breakpoint
ALTER TABLE `planner_tasks` ADD `mission_milestone_id` text;
