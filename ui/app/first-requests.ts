import { appsQuery } from "#ui/base/data/use-apps.ts";
import { chatListQuery } from "#ui/base/data/chat-cache.ts";
import { userSettingsQuery } from "#ui/base/data/use-settings.ts";
import { queryClient } from "#ui/base/query-client.ts";

// The entry imports this first, so the host answers while the rest of the page's code is run.
// `AppRoot` waits for these answers.
void queryClient.prefetchQuery(userSettingsQuery);
void queryClient.prefetchQuery(chatListQuery(null));
void queryClient.prefetchQuery(appsQuery);
