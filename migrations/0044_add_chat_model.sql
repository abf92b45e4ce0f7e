ALTER TABLE `chats` ADD `model_selection` text;
