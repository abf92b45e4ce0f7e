ALTER TABLE `messages` ADD `max_tokens_used` integer;
