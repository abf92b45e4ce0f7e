DROP TABLE `worker_schedule`;
