CREATE INDEX `agent_events_task_id_idx` ON `agent_events` (`task_id`);--> statement-breakpoint
CREATE INDEX `agent_tasks_request_id_idx` ON `agent_tasks` (`request_id`);