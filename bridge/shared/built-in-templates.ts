/** The maker's templates; the host offers those that it has a source for. */
export const builtInTemplates = [
  {
    id: "react",
    title: "React.js Template",
    description: "Uses React.js, Vite, Shadcn, Tailwind and TypeScript.",
    imageUrl: "",
    isOfficial: true,
  },
  {
    id: "next",
    title: "Next.js Template",
    description: "Uses Next.js, React.js, Shadcn, Tailwind and TypeScript.",
    imageUrl: "",
    isOfficial: true,
  },
  {
    id: "react-vite-nitro",
    title: "Fullstack Vite+Nitro Template",
    description: "Full-stack React + Vite + Nitro backend with Shadcn, Tailwind, TypeScript.",
    imageUrl: "",
    isOfficial: true,
    isExperimental: true,
  },
  {
    id: "quayside-mini-store",
    title: "Quayside: Mini Store Template",
    description: "Uses Neon DB, Payload CMS, Next.js",
    imageUrl: "",
    isOfficial: true,
    isExperimental: true,
    requiresNeon: true,
  },
];

/** Stored in the application itself; the others are repositories. */
export const shippedTemplateId = "react";

/** New apps from these get a database project of their own. */
export const templatesNeedingNeon: readonly string[] = builtInTemplates
  .filter(({ requiresNeon }) => requiresNeon)
  .map(({ id }) => id);
