// The application's Russian texts, a file for each room, as in en.ts.
import { dict as account } from "./ru/account.ts"
import { dict as base } from "./ru/base.ts"
import { dict as composer } from "./ru/composer.ts"
import { dict as docks } from "./ru/docks.ts"
import { dict as finding } from "./ru/finding.ts"
import { dict as frame } from "./ru/frame.ts"
import { dict as home } from "./ru/home.ts"
import { dict as integrations } from "./ru/integrations.ts"
import { dict as models } from "./ru/models.ts"
import { dict as preview } from "./ru/preview.ts"
import { dict as providers } from "./ru/providers.ts"
import { dict as review } from "./ru/review.ts"
import { dict as servers } from "./ru/servers.ts"
import { dict as session } from "./ru/session.ts"
import { dict as settingsDialog } from "./ru/settings-dialog.ts"
import { dict as sidePanel } from "./ru/side-panel.ts"
import { dict as spare } from "./ru/spare.ts"
import { dict as state } from "./ru/state.ts"
import { dict as steering } from "./ru/steering.ts"
import { dict as strategies } from "./ru/strategies.ts"
import { dict as studio } from "./ru/studio.ts"
import { dict as terminal } from "./ru/terminal.ts"
import { dict as timeline } from "./ru/timeline.ts"
import { dict as tour } from "./ru/tour.ts"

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
