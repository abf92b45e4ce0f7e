interface MissionWorker {
  missionSlug: string;
  botName: string | null;
}

/** By the chat in which each is at work. He and his sub-agents meet the mission's gates in any case. */
export const missionWorkers = new Map<number, MissionWorker>();
