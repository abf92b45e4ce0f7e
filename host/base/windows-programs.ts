import { win32 } from "node:path";

/** The folder of Windows itself; its programs are started from there, whatever PATH holds. */
export function getWindowsSystemRoot(env: NodeJS.ProcessEnv = process.env): string {
  return env.SystemRoot || env.windir || "C:\\Windows";
}

export function windowsSystemProgram(name: string, env?: NodeJS.ProcessEnv): string {
  return win32.join(getWindowsSystemRoot(env), "System32", name);
}

export function powerShellProgram(env?: NodeJS.ProcessEnv): string {
  return windowsSystemProgram("WindowsPowerShell\\v1.0\\powershell.exe", env);
}

/**
 * A script that shows dialogs of the system, over all other windows as those of `$owner`. Windows
 * hides the first window of a program that was started hidden, and so that one is empty.
 */
export function powerShellDialog(script: string): string[] {
  return powerShellScript(`Add-Type -AssemblyName System.Windows.Forms
$owner = New-Object System.Windows.Forms.Form -Property @{ TopMost = $true; ShowInTaskbar = $false; Opacity = 0 }
$owner.Show()
$owner.Hide()
${script}`);
}

/**
 * Carries a script past every layer of quoting; give it its values as environment variables. Without
 * the first line, PowerShell would print in the code page of old terminals: no "ü" came out right.
 */
export function powerShellScript(script: string): string[] {
  const lines = `[Console]::OutputEncoding = [System.Text.Encoding]::UTF8\n${script}`;
  const encoded = Buffer.from(lines, "utf16le").toString("base64");
  return ["-NoProfile", "-NonInteractive", "-STA", "-EncodedCommand", encoded];
}
