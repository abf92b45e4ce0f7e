UPDATE `planner_tasks` SET `app_id` = NULL WHERE `mission_slug` IS NULL AND `app_id` IN (SELECT `id` FROM `apps` WHERE `is_default_chat_project` = 1);
