/*
 * Judges packets by their kind and channel alone, against lists that are fixed at creation. Both
 * directions share one rule for events, so the page can listen to just those channels whose events
 * may enter.
 */
import type { PacketHead } from "../shared/transport/packet.ts";
import type { ChannelLists } from "./channel-lists.ts";

/**
 * A channel need only start with one of these: `terminal:data:7` passes without being listed.
 */
const terminalPrefixes = ["terminal:data:", "terminal:exit:"];

/** Decides which packets of the page may leave it, and which of the host may reach it. */
export function createGate(lists: ChannelLists) {
  const invokeChannels = new Set(lists.invokeChannels);
  const sendChannels = new Set(lists.sendChannels);
  const receiveChannels = new Set(lists.receiveChannels);
  const isListenableChannel = (channel: string) =>
    receiveChannels.has(channel) || terminalPrefixes.some((prefix) => channel.startsWith(prefix));

  return {
    mayLeave({ kind, channel }: PacketHead): boolean {
      if (kind === "request") return invokeChannels.has(channel);
      if (kind === "send") return sendChannels.has(channel);
      return kind === "listen" && isListenableChannel(channel);
    },
    // Replies and failures pass whatever their channel; kinds not named here are refused.
    mayEnter: ({ kind, channel }: PacketHead): boolean =>
      kind === "event" ? isListenableChannel(channel) : kind === "reply" || kind === "failure",
  };
}
