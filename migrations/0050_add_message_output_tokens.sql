ALTER TABLE `messages` ADD `output_tokens_used` integer;
