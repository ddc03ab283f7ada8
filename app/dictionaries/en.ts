// The application's English texts, a file for each room. They say which keys there are; ru.ts has the same.
import { dict as account } from "./en/account.ts"
import { dict as base } from "./en/base.ts"
import { dict as composer } from "./en/composer.ts"
import { dict as docks } from "./en/docks.ts"
import { dict as finding } from "./en/finding.ts"
import { dict as frame } from "./en/frame.ts"
import { dict as home } from "./en/home.ts"
import { dict as integrations } from "./en/integrations.ts"
import { dict as models } from "./en/models.ts"
import { dict as preview } from "./en/preview.ts"
import { dict as providers } from "./en/providers.ts"
import { dict as review } from "./en/review.ts"
import { dict as servers } from "./en/servers.ts"
import { dict as session } from "./en/session.ts"
import { dict as settingsDialog } from "./en/settings-dialog.ts"
import { dict as sidePanel } from "./en/side-panel.ts"
import { dict as spare } from "./en/spare.ts"
import { dict as state } from "./en/state.ts"
import { dict as steering } from "./en/steering.ts"
import { dict as strategies } from "./en/strategies.ts"
import { dict as studio } from "./en/studio.ts"
import { dict as terminal } from "./en/terminal.ts"
import { dict as timeline } from "./en/timeline.ts"
import { dict as tour } from "./en/tour.ts"

export const dict = {
  ...base,
  ...spare,
  ...account,
  ...preview,
  ...models,
  ...terminal,
  ...providers,
  ...sidePanel,
  ...settingsDialog,
  ...frame,
  ...servers,
  ...steering,
  ...review,
  ...composer,
  ...home,
  ...integrations,
  ...strategies,
  ...studio,
  ...tour,
  ...state,
  ...session,
  ...timeline,
  ...docks,
  ...finding,
}
