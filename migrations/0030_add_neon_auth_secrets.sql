ALTER TABLE `apps` ADD `neon_production_auth_cookie_secret` text;--> statement-breakpoint
ALTER TABLE `apps` ADD `neon_development_auth_cookie_secret` text;
