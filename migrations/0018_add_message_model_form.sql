ALTER TABLE `messages` ADD `ai_messages_json` text;
