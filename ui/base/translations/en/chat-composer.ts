/**
 * Holds the English label shown for editing a queued chat message.
 */
export const composer = { chat: { editingQueuedMessage: "Editing queued message" } } as const;
