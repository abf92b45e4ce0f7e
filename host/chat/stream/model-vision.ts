import type { ModelSelection } from "#bridge/shared/settings-record.ts";

/** Models that have refused pictures since the start. */
const withoutVision = new Set<string>();

const keyOf = ({ provider, name }: ModelSelection) => `${provider}/${name}`;

export const noteMissingVision = (model: ModelSelection) => void withoutVision.add(keyOf(model));

/** False spares a request: pictures of earlier prompts would be refused in every turn. */
export const mayHaveVision = (model: ModelSelection) => !withoutVision.has(keyOf(model));
