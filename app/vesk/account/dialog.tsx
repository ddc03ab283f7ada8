import { Show } from "solid-js"
import { useLanguage } from "../../i18n/language.tsx"
import { usePelkPages } from "../../platform/pelk-pages.ts"
import { createCopy } from "../../ui/clipboard.ts"
import { ButtonV2 } from "../../ui/controls/button.tsx"
import { CorvaneProductIcon } from "../../ui/icons/product-icon.tsx"
import { Dialog } from "../../ui/overlays/first-dialog.tsx"
import { Tag } from "../../ui/status/tag.tsx"
import { CorvaneProducts } from "../products.tsx"
import { accountCopiedTime } from "../settings.ts"
import { CorvaneAccountActivity } from "./activity.tsx"
import { CorvaneAccountCredits } from "./credits-card.tsx"
import { accountEmail, shortAccountID, useAccountProfile } from "./profile.ts"
import "./dialog.css"

export const DialogCorvaneAccount = () => {
  const { t } = useLanguage()
  const pages = usePelkPages()
  return (
    <Dialog fit class="corvane-account-dialog" title={t("corvane.account.title")}>
      <Account />
      <CorvaneAccountActivity />
      <Show when={pages()}>
        <section class="corvane-account-online">
          <h3>{t("corvane.account.online")}</h3>
          <CorvaneProducts profile />
        </section>
      </Show>
    </Dialog>
  )
}

const Account = () => {
  const { t } = useLanguage()
  const { account, signedIn, profile } = useAccountProfile()
  const { copied, copy } = createCopy(accountCopiedTime)
  const data = () => (signedIn() ? profile.state.data : undefined)
  const title = () => {
    if (!signedIn()) return "Corvane AI"
    const plan = data()?.plan
    return data()?.name || accountEmail(data()) || (plan ? `Corvane ${plan}` : t("corvane.account.personal"))
  }
  return (
    <Show when={account.provider()}>
      <section class="corvane-account-local">
        <CorvaneProductIcon name="profile" />
        <div data-slot="who">
          <div>
            <h3 class="corvane-account-identity one-line" title={data()?.identity}>
              {title()}
            </h3>
            <Show when={data()?.plan}>{(plan) => <Tag class="corvane-account-tier">{plan()}</Tag>}</Show>
          </div>
          <p role="status">
            {account.message() ?? t(account.needsSignIn() ? "corvane.session.account" : "corvane.account.signedIn")}
            <Show when={shortAccountID(data())}>
              {(id) => (
                <button
                  type="button"
                  class="corvane-account-id-btn"
                  title={t("corvane.account.copyId")}
                  onClick={() => void copy(data()?.identity ?? "")}
                >
                  {copied() ? t("corvane.account.copied") : t("corvane.account.id", { id: id() })}
                </button>
              )}
            </Show>
          </p>
        </div>
        <Show when={account.needsSignIn()}>
          <ButtonV2 size="small" variant="contrast" onClick={() => account.connect()}>
            {account.signInLabel()}
          </ButtonV2>
        </Show>
        <Show when={account.canSignOut()}>
          <ButtonV2
            size="small"
            variant="ghost-muted"
            disabled={account.signingOut()}
            onClick={() => void account.signOut()}
          >
            {t("corvane.account.signOut")}
          </ButtonV2>
        </Show>
        <Show when={signedIn()}>
          <CorvaneAccountCredits credits={profile} />
        </Show>
      </section>
    </Show>
  )
}
