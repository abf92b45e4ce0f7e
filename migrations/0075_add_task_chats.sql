CREATE TABLE `task_chats` (
	`chat_id` integer PRIMARY KEY NOT NULL,
	`task_id` integer NOT NULL,
	FOREIGN KEY (`chat_id`) REFERENCES `chats`(`id`) ON UPDATE no action ON DELETE cascade,
	FOREIGN KEY (`task_id`) REFERENCES `tasks`(`id`) ON UPDATE no action ON DELETE cascade
);
--> statement-breakpoint
INSERT OR IGNORE INTO `task_chats` SELECT `last_chat_id`, `id` FROM `tasks` WHERE `last_chat_id` IS NOT NULL;
