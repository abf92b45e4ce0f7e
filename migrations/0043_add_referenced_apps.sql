ALTER TABLE `chats` ADD `referenced_app_ids` text;
