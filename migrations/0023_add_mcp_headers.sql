ALTER TABLE `mcp_servers` ADD `headers_json` text;
