/*
 * Returns a callback that opens a server's plugin page without awaiting the navigation.
 */
import { useNavigate } from "@tanstack/react-router";

export function useOpenPlugin(): (serverId: number) => void {
  const navigate = useNavigate();
  return (serverId) => void navigate({ to: "/plugins/$serverId", params: { serverId } });
}
