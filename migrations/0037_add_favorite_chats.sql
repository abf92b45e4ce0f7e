ALTER TABLE `chats` ADD `is_favorite` integer DEFAULT false NOT NULL;
