import { APP_PORT_BASE } from "#bridge/shared/default-app-port.ts";

/** The preferred port and then 49 of the fallback band. */
export const proxyPortAttempts = 50;

/** Ports for apps, as many for their proxies, and then the fallback band. */
interface PortBlock {
  first: number;
  portsPerKind: number;
}

const usualBlock: PortBlock = { first: APP_PORT_BASE, portsPerKind: 10_000 };

/** Hosts that run side by side each need ports of their own, or an app would not get the one that is its own. */
function portBlock(env: NodeJS.ProcessEnv): PortBlock {
  const [, first, last] = /^(\d+)-(\d+)$/.exec(env.MORVINT_APP_PORTS ?? "") ?? [];
  const portsPerKind = Math.floor((Number(last) - Number(first) + 1 - proxyPortAttempts) / 2);
  if (portsPerKind > 0) return { first: Number(first), portsPerKind };
  const index = Number.parseInt(env.VELKRIN_STUDIO_E2E_PORT_BLOCK_INDEX ?? "", 10);
  return index >= 0 ? { first: usualBlock.first + index * 2_050, portsPerKind: 1_000 } : usualBlock;
}

export function getAppPort(appId: number, env = process.env): number {
  const { first, portsPerKind } = portBlock(env);
  return first + (Math.abs(appId) % portsPerKind);
}

export function getProxyPort(appId: number, env = process.env): number {
  return getAppPort(appId, env) + portBlock(env).portsPerKind;
}

export function getProxyFallbackPortStart(env = process.env): number {
  const { first, portsPerKind } = portBlock(env);
  return first + 2 * portsPerKind;
}
