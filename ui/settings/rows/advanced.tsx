import { FlagRow } from "./controls.tsx";

export function SandboxScriptSwitch() {
  return (
    <FlagRow
      id="enable-sandbox-script-execution"
      flag="enableSandboxScriptExecution"
      label="Enable sandbox script execution"
      description="Allow local-agent attachment scripts to inspect files with execute_sandbox_script."
    />
  );
}

export function BlockUnsafeNpmPackagesSwitch() {
  return (
    <FlagRow
      id="block-unsafe-npm-packages"
      flag="blockUnsafeNpmPackages"
      isOnByDefault
      label="Block unsafe npm packages"
      description="Uses the Socket package-security service to detect unsafe packages and block them."
    />
  );
}

export function AutoApproveNonSchemaSqlSwitch() {
  return (
    <FlagRow
      id="enable-auto-approve-non-schema-sql"
      flag="autoApproveNonSchemaSql"
      label="Skip consent for non-schema SQL"
      description="In Agent mode, skip the consent prompt when running SQL that does not change the database schema. Schema changes still require approval."
    />
  );
}
