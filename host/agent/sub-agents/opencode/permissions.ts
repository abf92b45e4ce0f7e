import { join, relative, resolve } from "node:path";
import { isWithin } from "#host/base/safe-paths.ts";
import { isCommandSubAgentRole, isEditingSubAgentRole, type SubAgentRole } from "../roles.ts";
import type { OpenCodePermissionRule } from "./module.ts";

export interface OpenCodeScope {
  role: SubAgentRole;
  workspacePath: string;
  allowedFiles?: string[];
}

const rule = (action: string, resource: string, effect: OpenCodePermissionRule["effect"]) => ({
  action,
  resource,
  effect,
});

/** A later rule decides over an earlier one. Every edit and every command asks the user. */
export function buildOpenCodePermissions({
  role,
  workspacePath,
  allowedFiles,
}: OpenCodeScope): OpenCodePermissionRule[] {
  const rules = ["*", "question", "subagent", "external_directory"].map((action) =>
    rule(action, "*", "deny"),
  );
  const mayEdit = isEditingSubAgentRole(role);

  // Searches and commands can't be held to a scope, so a scope rules them out.
  if (allowedFiles) {
    const paths = allowedFiles.map((entry) => resolve(workspacePath, entry));
    for (const path of paths.filter((candidate) => isWithin(workspacePath, candidate))) {
      // A runtime may name files by their place in the project, too.
      const names = [path, relative(workspacePath, path)];
      const resources = names.flatMap((name) => [name, join(name, "*")]);
      rules.push(...resources.map((resource) => rule("read", resource, "allow")));
      if (mayEdit) rules.push(...resources.map((resource) => rule("edit", resource, "ask")));
    }
    return rules;
  }

  rules.push(
    ...["read", "glob", "grep"].map((action) => rule(action, "*", "allow")),
    rule("read", "*.env", "ask"),
    rule("read", "*.env.*", "ask"),
    rule("read", "*.env.example", "allow"),
  );
  if (mayEdit) rules.push(rule("edit", "*", "ask"));
  if (isCommandSubAgentRole(role)) rules.push(rule("shell", "*", "ask"));
  return rules;
}
