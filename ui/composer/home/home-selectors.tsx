/*
 * Two toolbar controls decide where the home composer's prompt goes. Both write to shared atoms
 * and send nothing themselves: the submit hook reads those atoms when the user sends. The action
 * menu picks between a plain chat and the two ways of starting a chat project, while the app
 * button opens a search dialog and keeps the chosen app. The app control depends on a setting and
 * clears its atom whenever that setting is off.
 */
import { useAtom } from "jotai";
import { AppWindow, ChevronDown, FolderPlus, Lightbulb, MessageCircle, X } from "lucide-react";
import { useEffect, useState } from "react";
import { IconButton } from "#ui/kit/icon-button.tsx";
import { Menu, MenuRadioGroup, MenuRadioItem } from "#ui/kit/menu.tsx";
import { AppSearchDialog } from "#ui/navigation/app-search/app-search-dialog.tsx";
import { useApps } from "#ui/base/data/use-apps.ts";
import { useSettings } from "#ui/base/data/use-settings.ts";
import { homeActionTypeAtom, homeSelectedAppAtom } from "#ui/base/state/composer.ts";
import { phrase, useTranslator } from "#ui/base/translations/translator.ts";
import { ToolbarButton } from "../toolbar/toolbar-button.tsx";

/**
 * The keys are the values that the action atom holds, and the lookup below has no fallback, so a
 * new action needs an entry here before it can be selected.
 */
const actions = {
  chat: { label: phrase("chat:composer.home.chatLabel"), icon: <MessageCircle /> },
  research: { label: phrase("chat:composer.home.research"), icon: <Lightbulb /> },
  chatProject: { label: phrase("chat:composer.home.chatProject"), icon: <FolderPlus /> },
};

export function HomeActionTypeSelector() {
  // No namespace is given, because the labels above carry their own "chat:" prefix.
  const { t } = useTranslator();
  const [action, setAction] = useAtom(homeActionTypeAtom);
  const current = actions[action];
  return (
    <Menu
      trigger={
        <ToolbarButton data-testid="home-action-type-selector" tooltip={t(current.label)}>
          {current.icon}
          {t(current.label)}
          <ChevronDown className="icon-12" />
        </ToolbarButton>
      }
    >
      <MenuRadioGroup value={action} onValueChange={setAction}>
        {Object.entries(actions).map(([value, { label, icon }]) => (
          <MenuRadioItem key={value} value={value} icon={icon}>
            {t(label)}
          </MenuRadioItem>
        ))}
      </MenuRadioGroup>
    </Menu>
  );
}

/** Sends the prompt to an existing app. It is an experiment, and off by default. */
export function HomeAppSelector() {
  const { t } = useTranslator("chat");
  // Settings that have not loaded count as off, so the control stays hidden until they arrive.
  const isOffered = useSettings().settings?.enableSelectAppFromHomeChatInput ?? false;
  const { apps } = useApps();
  const [app, setApp] = useAtom(homeSelectedAppAtom);
  const [isSearching, setSearching] = useState(false);
  // Hiding the button is not enough: a choice left in the atom would still be read on submit and
  // send the prompt to an app that the user can no longer see or clear.
  useEffect(() => {
    if (!isOffered) setApp(null);
  }, [isOffered, setApp]);
  if (!isOffered) return null;
  return (
    <>
      <ToolbarButton
        data-testid="home-app-selector"
        tooltip={app ? t("composer.home.changeSelectedApp") : t("composer.home.selectExistingApp")}
        onClick={() => setSearching(true)}
      >
        <AppWindow />
        <span className="max-w-[150px] truncate">
          {app?.name ?? t("composer.home.noAppSelected")}
        </span>
      </ToolbarButton>
      {app && (
        <IconButton
          size="xs"
          label={t("composer.home.deselectApp")}
          data-testid="home-app-selector-clear"
          onClick={() => setApp(null)}
        >
          <X />
        </IconButton>
      )}
      <AppSearchDialog
        disableShortcut
        open={isSearching}
        onOpenChange={setSearching}
        allApps={apps.map(({ id, name, createdAt }) => ({
          id,
          name,
          createdAt,
          matchedChatTitle: null,
          matchedChatMessage: null,
        }))}
        onSelectApp={(appId) => {
          // The dialog hands back an id, while the atom holds the app itself. An id that has left
          // the list in the meantime selects nothing.
          setApp(apps.find(({ id }) => id === appId) ?? null);
          setSearching(false);
        }}
      />
    </>
  );
}
