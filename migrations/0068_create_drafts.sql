CREATE TABLE `drafts` (
	`id` integer PRIMARY KEY AUTOINCREMENT NOT NULL,
	`window_session_id` text NOT NULL,
	`chat_id` integer,
	`text` text NOT NULL,
	FOREIGN KEY (`chat_id`) REFERENCES `chats`(`id`) ON UPDATE no action ON DELETE cascade
);
--> statement-breakpoint
-- Written by hand: the column has no reference to the chat, and a new one would rebuild the table.
UPDATE `tasks` SET `last_chat_id` = NULL WHERE `last_chat_id` NOT IN (SELECT `id` FROM `chats`);
--> statement-breakpoint
CREATE TRIGGER `tasks_after_last_chat_delete` AFTER DELETE ON `chats` BEGIN
	UPDATE `tasks` SET `last_chat_id` = NULL WHERE `last_chat_id` = old.`id`;
END;
