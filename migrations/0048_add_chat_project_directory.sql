ALTER TABLE `apps` ADD `directory` text;
