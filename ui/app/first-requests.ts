import { appsQuery } from "#ui/shell/data/use-apps.ts";
import { chatListQuery } from "#ui/shell/data/chat-cache.ts";
import { userSettingsQuery } from "#ui/shell/services/use-settings.ts";
import { queryClient } from "#ui/shell/start/query-client.ts";

// The entry imports this first, so the host answers while the rest of the page's code is run.
// `AppRoot` waits for these answers.
void queryClient.prefetchQuery(userSettingsQuery);
void queryClient.prefetchQuery(chatListQuery(null));
void queryClient.prefetchQuery(appsQuery);
