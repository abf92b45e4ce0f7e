ALTER TABLE `mcp_servers` ADD `env_encrypted` text;--> statement-breakpoint
ALTER TABLE `mcp_servers` ADD `headers_encrypted` text;
