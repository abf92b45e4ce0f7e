ALTER TABLE `apps` ADD `neon_active_branch_id` text;
