ALTER TABLE `messages` ADD `model` text;
