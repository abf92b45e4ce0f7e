ALTER TABLE `chats` ADD `chat_mode` text;
