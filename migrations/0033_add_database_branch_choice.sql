ALTER TABLE `apps` ADD `selected_database_branch_type` text;
