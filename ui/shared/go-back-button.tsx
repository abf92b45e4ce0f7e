/*
 * A button that goes back in the router's history, or to a fallback page if there is nothing to go
 * back to. An onClick from the caller replaces both.
 */
import { useTranslator } from "#ui/base/translations/translator.ts";
import { useCanGoBack, useNavigate, useRouter } from "@tanstack/react-router";
import { ArrowLeft } from "lucide-react";
import { Button, type ButtonProps } from "#ui/kit/button.tsx";
import { cn } from "#ui/kit/cn.ts";

interface GoBackButtonProps extends Omit<ButtonProps, "onClick"> {
  label?: string;
  /** What a click does instead of going back. */
  onClick?: () => void;
  /** Where it leads in a window that has shown no other page. */
  fallbackTo?: "/" | "/settings" | "/library" | "/apps";
}

/**
 * The remaining props come after variant and size, so a caller can override these two. The class
 * name is taken out first, because it has to be merged with "group", which moves the arrow on
 * hover.
 */
export function GoBackButton({
  label,
  onClick,
  fallbackTo = "/",
  className,
  ...props
}: GoBackButtonProps) {
  const { t } = useTranslator();
  const router = useRouter();
  const navigate = useNavigate();
  const canGoBack = useCanGoBack();
  const goBack = () => (canGoBack ? router.history.back() : void navigate({ to: fallbackTo }));
  return (
    <Button
      variant="ghost"
      size="sm"
      onClick={() => (onClick ?? goBack)()}
      className={cn("group", className)}
      {...props}
    >
      <ArrowLeft className="transition-transform group-hover:-translate-x-0_5" />
      {label ?? t("common:goBack")}
    </Button>
  );
}
