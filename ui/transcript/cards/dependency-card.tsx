import { Package } from "lucide-react";
import { Button } from "#ui/kit/button.tsx";
import { CodeBlock } from "#ui/kit/code-block.tsx";
import { npmPackagePageUrl } from "#ui/shared/npm-packages.ts";
import { openExternalUrl } from "#ui/shared/open-external-url.ts";
import type { CardInput } from "./frame/card-input.ts";
import { ToolCardLines, ToolCardNote } from "./frame/card-texts.tsx";
import {
  keepClick,
  ToolCard,
  ToolCardBadge,
  ToolCardBody,
  ToolCardHeader,
} from "./frame/tool-card.tsx";
import { useFold } from "./frame/use-fold.ts";

export function AddDependencyCard({ properties: { packages = "" }, content }: CardInput) {
  const fold = useFold();
  const specs = packages.split(" ").filter(Boolean);
  return (
    <ToolCard fold={content.trim() ? fold : undefined}>
      <ToolCardHeader icon={<Package />}>
        <ToolCardBadge>Add Packages</ToolCardBadge>
      </ToolCardHeader>
      {specs.length > 0 && (
        <ToolCardLines>
          Do you want to install these packages?
          <div className="flex flex-wrap gap-1">
            {specs.map((spec, index) => (
              <PackageChip key={index} spec={spec} />
            ))}
          </div>
          <ToolCardNote>Make sure these packages are what you want.</ToolCardNote>
        </ToolCardLines>
      )}
      <ToolCardBody>{content.trim() && <CodeBlock language="shell" code={content} />}</ToolCardBody>
    </ToolCard>
  );
}

function PackageChip({ spec }: { spec: string }) {
  return (
    <Button
      size="sm"
      className="max-w-full font-mono font-normal"
      onClick={(event) => {
        keepClick(event);
        openExternalUrl(npmPackagePageUrl(spec));
      }}
    >
      <span className="truncate">{spec}</span>
    </Button>
  );
}
