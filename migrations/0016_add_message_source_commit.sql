ALTER TABLE `messages` ADD `source_commit_hash` text;
