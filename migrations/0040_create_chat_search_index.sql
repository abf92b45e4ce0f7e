-- Written by hand: the query layer knows neither virtual tables nor triggers.
-- The rowid of a document is the id of its message.
CREATE VIRTUAL TABLE `chat_search_fts` USING fts5(
	`title`,
	`body`,
	`app_id` UNINDEXED,
	`chat_id` UNINDEXED,
	`role` UNINDEXED,
	`message_created_at` UNINDEXED,
	`is_compaction_summary` UNINDEXED,
	`projection_truncated` UNINDEXED,
	tokenize = 'unicode61 remove_diacritics 2'
);
--> statement-breakpoint
CREATE TRIGGER `chat_search_messages_after_insert` AFTER INSERT ON `messages` BEGIN
	INSERT OR REPLACE INTO `chat_search_dirty_messages` (`message_id`) VALUES (new.`id`);
END;
--> statement-breakpoint
CREATE TRIGGER `chat_search_messages_after_update`
AFTER UPDATE OF `content`, `role`, `is_compaction_summary`, `chat_id` ON `messages` BEGIN
	INSERT OR REPLACE INTO `chat_search_dirty_messages` (`message_id`) VALUES (new.`id`);
END;
--> statement-breakpoint
CREATE TRIGGER `chat_search_messages_after_delete` AFTER DELETE ON `messages` BEGIN
	DELETE FROM `chat_search_fts` WHERE `rowid` = old.`id`;
	DELETE FROM `chat_search_dirty_messages` WHERE `message_id` = old.`id`;
END;
--> statement-breakpoint
CREATE TRIGGER `chat_search_chats_after_title_update` AFTER UPDATE OF `title` ON `chats` BEGIN
	INSERT OR REPLACE INTO `chat_search_dirty_chats` (`chat_id`) VALUES (new.`id`);
END;
--> statement-breakpoint
CREATE TRIGGER `chat_search_chats_after_delete` AFTER DELETE ON `chats` BEGIN
	DELETE FROM `chat_search_fts` WHERE `chat_id` = old.`id`;
	DELETE FROM `chat_search_dirty_chats` WHERE `chat_id` = old.`id`;
END;
--> statement-breakpoint
INSERT OR REPLACE INTO `chat_search_dirty_messages` (`message_id`) SELECT `id` FROM `messages`;
