ALTER TABLE `tasks` ADD `model_selection` text;
