import { z } from "zod";

/** What a dragged tab carries for other windows. */
export const chatTabTransferType = "application/x-velkrin-studio-chat-tab-transfer";

const transferDataSchema = z.object({ transferId: z.string(), sourceWindowSessionId: z.string() });
type TransferData = z.infer<typeof transferDataSchema>;

export function writeTransferData(drag: DataTransfer, data: TransferData): void {
  drag.setData(chatTabTransferType, JSON.stringify(data));
}

/** Null for a drag from elsewhere, and for one that is damaged. */
export function readTransferData(drag: DataTransfer): TransferData | null {
  try {
    return transferDataSchema.parse(JSON.parse(drag.getData(chatTabTransferType)));
  } catch {
    return null;
  }
}
