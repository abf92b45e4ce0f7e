/*
 * The returned callback starts navigating to the chat without awaiting it.
 */
import { useNavigate } from "@tanstack/react-router";

export function useOpenChat(): (chatId: number) => void {
  const navigate = useNavigate();
  return (id) => void navigate({ to: "/chat", search: { id } });
}
