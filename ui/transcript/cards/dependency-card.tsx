/*
 * Lists the packages that an answer wants to add, each as a button that opens its page, with any
 * further content as shell text in a body that folds. Whether the card also asks for consent
 * depends on DecisionContext, which is provided from outside.
 */
import { Package } from "lucide-react";
import { use } from "react";
import { readPackages } from "#bridge/shared/response-tags/parser.ts";
import { Button } from "#ui/kit/button.tsx";
import { CodeBlock } from "#ui/kit/code-block.tsx";
import { npmPackagePageUrl } from "#ui/shared/npm-packages.ts";
import { openExternalUrl } from "#ui/shared/open-external-url.ts";
import { revealHidden } from "#ui/shared/user-input/consent-preview.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { DecisionContext } from "./decision.ts";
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

export function AddDependencyCard({ properties, content }: CardInput) {
  const { t } = useTranslator("chat");
  const fold = useFold();
  // Only "waits" shows the question and the advice. A null context, or a decision that is already
  // made, leaves just the packages.
  const isAsking = use(DecisionContext) === "waits";
  const specs = readPackages(properties);
  // Blank content leaves nothing to unfold, so the card gets no fold.
  return (
    <ToolCard fold={content.trim() ? fold : undefined}>
      <ToolCardHeader icon={<Package />}>
        <ToolCardBadge>{t("transcript.cards.addPackages")}</ToolCardBadge>
      </ToolCardHeader>
      {specs.length > 0 && (
        <ToolCardLines>
          {isAsking && t("transcript.cards.doWantInstallPackages")}
          <div className="flex flex-wrap gap-1">
            {specs.map((spec, index) => (
              <PackageChip key={index} spec={spec} />
            ))}
          </div>
          {isAsking && <ToolCardNote>{t("transcript.cards.makeSurePackagesWhat")}</ToolCardNote>}
        </ToolCardLines>
      )}
      <ToolCardBody>{content.trim() && <CodeBlock language="shell" code={content} />}</ToolCardBody>
    </ToolCard>
  );
}

/**
 * The page is looked up by the spec as it is, while the label passes through revealHidden.
 */
function PackageChip({ spec }: { spec: string }) {
  return (
    <Button
      size="sm"
      className="max-w-full font-mono font-normal"
      onClick={(event) => {
        // The chip lies inside a card that reacts to clicks itself; this keeps the click from
        // folding it.
        keepClick(event);
        openExternalUrl(npmPackagePageUrl(spec));
      }}
    >
      <span className="truncate">{revealHidden(spec)}</span>
    </Button>
  );
}
