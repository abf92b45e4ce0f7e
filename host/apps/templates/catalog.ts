import { z } from "zod";
import type { AppTemplate } from "#bridge/contracts/template.ts";
import { builtInTemplates } from "#bridge/shared/built-in-templates.ts";
import { gitHubRepoUrl } from "#bridge/shared/github-url.ts";
import { createLogger } from "#host/base/logging.ts";
import { serviceAddress } from "#host/core/service-addresses.ts";

const log = createLogger("template_utils");

/** The repositories of the built-in templates, in the maker's organisation. */
const builtInRepositories: Record<string, string> = {
  next: "nextjs-template",
  "react-vite-nitro": "react-vite-nitro",
  "quayside-mini-store": "quayside-mini-store-template",
};

const templateSources = z.array(
  z.object({
    githubOrg: z.string(),
    githubRepo: z.string(),
    title: z.string(),
    description: z.string(),
    imageUrl: z.string(),
  }),
);

/** What a new app can start from: the built-in templates, and the community's. */
export class TemplateCatalog {
  #communityTemplates: Promise<AppTemplate[]> | null = null;

  /** Empty when the service can't be asked; then the next call asks again. */
  async fetchRemoteTemplates(): Promise<AppTemplate[]> {
    const request = (this.#communityTemplates ??= requestCommunityTemplates());
    try {
      return await request;
    } catch (error) {
      log.error("Failed to fetch API templates:", error);
      if (this.#communityTemplates === request) this.#communityTemplates = null;
      return [];
    }
  }

  async listAllTemplates(): Promise<AppTemplate[]> {
    return [...listBuiltInTemplates(), ...(await this.fetchRemoteTemplates())];
  }

  async getTemplateById(templateId: string): Promise<AppTemplate> {
    const template = (await this.listAllTemplates()).find(({ id }) => id === templateId);
    if (!template)
      throw new Error(`Template ${templateId} not found. Please select a different template.`);
    return template;
  }
}

/** Those of the maker that an app can be made from here. */
export function listBuiltInTemplates(): AppTemplate[] {
  const organisation = process.env.MORVINT_TEMPLATE_ORGANISATION?.trim();
  return builtInTemplates.flatMap((template) => {
    const repository = builtInRepositories[template.id];
    if (!repository) return template;
    // Without the organisation it has no source, and no app could be made from it.
    return organisation
      ? { ...template, githubUrl: gitHubRepoUrl(`${organisation}/${repository}`) }
      : [];
  });
}

async function requestCommunityTemplates(): Promise<AppTemplate[]> {
  const api = serviceAddress("api");
  if (api === null) return [];
  const response = await fetch(`${api}/v1/templates`);
  if (!response.ok)
    throw new Error(`Failed to fetch templates: ${response.status} ${response.statusText}`);
  return templateSources
    .parse(await response.json())
    .map(({ githubOrg, githubRepo, title, description, imageUrl }) => ({
      id: `${githubOrg}/${githubRepo}`,
      title,
      description,
      imageUrl,
      githubUrl: gitHubRepoUrl(`${githubOrg}/${githubRepo}`),
      isOfficial: false,
    }));
}

/** The host's one instance. */
export const templateCatalog = new TemplateCatalog();
