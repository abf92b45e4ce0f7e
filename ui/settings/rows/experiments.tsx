import { FlagRow, RowWarning, SwitchRow } from "./controls.tsx";
import { useSettingWriter } from "./use-setting-writer.ts";

export function CloudSandboxExperimentSwitch() {
  const { settings, change } = useSettingWriter();
  const isOn = settings?.experiments?.enableCloudSandbox === true;
  return (
    <SwitchRow
      id="enable-cloud-sandbox-experiment"
      label="Enable Cloud Sandbox"
      description={
        <>
          Run your app on the cloud, which is more secure and uses less local system resources.
          {!isOn && settings?.runtimeMode2 === "cloud" && (
            <RowWarning>
              Cloud Sandbox is still active for the current app. Switch the runtime mode back to
              Local to fully turn it off.
            </RowWarning>
          )}
        </>
      }
      checked={isOn}
      onChange={(enableCloudSandbox) =>
        change(({ experiments }) => ({ experiments: { ...experiments, enableCloudSandbox } }))
      }
    />
  );
}

export function MultiWindowSwitch() {
  return (
    <FlagRow
      id="enable-multi-window"
      flag="enableMultiWindow"
      label="Enable multiple windows"
      description={'Show the experimental "Open in New Window" action in app context menus.'}
    />
  );
}

export function AutoApproveSafeMcpToolsSwitch() {
  return (
    <FlagRow
      id="enable-auto-approve-safe-mcp-tools"
      flag="autoApproveSafeMcpTools"
      label="Skip consent for safe MCP tools"
      description="In Agent mode, use a fast model to judge each MCP tool call and skip the consent prompt for ones that look safe. Risky actions (deleting data, sending messages, changing access) still ask."
    />
  );
}

export function McpToolSearchSwitch() {
  const { settings, write } = useSettingWriter();
  const hasSandbox = settings?.enableSandboxScriptExecution === true;
  return (
    <SwitchRow
      id="enable-mcp-tool-search"
      label="Enable MCP tool search"
      description={
        <>
          When many MCP tools are enabled, let the agent search for the tools on demand instead of
          listing every tool in its context. Requires sandbox script execution.
          {settings && !hasSandbox && (
            <RowWarning>Cannot be enabled unless sandbox script execution is on.</RowWarning>
          )}
        </>
      }
      checked={hasSandbox && settings.enableMcpToolSearch === true}
      disabled={!hasSandbox}
      onChange={(enableMcpToolSearch) => write({ enableMcpToolSearch })}
    />
  );
}

export function PnpmWarningSwitch() {
  return (
    <FlagRow
      id="enable-pnpm-minimum-release-age-warning"
      flag="enablePnpmMinimumReleaseAgeWarning"
      label="Enable pnpm upgrade warning"
      description="Show the pnpm release-age warning toast and one-click pnpm upgrade action."
    />
  );
}

export function HomeAppSelectorSwitch() {
  return (
    <FlagRow
      id="enable-select-app-from-home-chat-input"
      flag="enableSelectAppFromHomeChatInput"
      label="Enable Select App from Home Chat Input"
      description="Show an app selector in the home chat input to start a chat referencing an existing app."
    />
  );
}

export function CodeExplorerSwitch() {
  return (
    <FlagRow
      id="enable-code-explorer"
      flag="enableCodeExplorer"
      label="Enable code explorer"
      description="Let the local agent explore configured TypeScript projects with a compiler-backed code graph."
    />
  );
}
