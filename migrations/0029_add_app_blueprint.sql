ALTER TABLE `apps` ADD `needs_app_blueprint` integer DEFAULT false NOT NULL;
