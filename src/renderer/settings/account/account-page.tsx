import { PRODUCT_NAME } from '#shared/product.ts'

import { Titlebar } from '../../parts/layout/index.ts'
import { AccountTab } from './account-tab.tsx'

export function SettingsTitlebar() {
  return <Titlebar leftSlot={<span className="pl-2 text-foreground-muted">Settings</span>} />
}

/** The account is the only setting that has a page yet. */
export function SettingsPage() {
  return (
    <div className="flex flex-1 justify-center overflow-y-auto px-6 py-8">
      <div className="min-w-0 flex-[0_1_640px]">
        <h1 className="text-page font-medium">Account</h1>
        <p className="mb-5 border-b pb-5 text-foreground-muted">Manage your {PRODUCT_NAME} account.</p>
        <AccountTab />
      </div>
    </div>
  )
}
