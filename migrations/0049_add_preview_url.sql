ALTER TABLE `apps` ADD `preview_url` text;
