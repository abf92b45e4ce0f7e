CREATE TABLE `undone_turns` (
	`id` integer PRIMARY KEY AUTOINCREMENT NOT NULL,
	`chat_id` integer NOT NULL,
	`first_message_id` integer NOT NULL,
	`messages` text NOT NULL,
	`files_before` text,
	`files_after` text,
	`revert_commit` text,
	`created_at` integer DEFAULT (unixepoch()) NOT NULL,
	FOREIGN KEY (`chat_id`) REFERENCES `chats`(`id`) ON UPDATE no action ON DELETE cascade
);
--> statement-breakpoint
ALTER TABLE `messages` ADD `executed_sql` text;