ALTER TABLE `planner_tasks` ADD `bot_name` text;
