ALTER TABLE `apps` ADD `theme_id` text;
