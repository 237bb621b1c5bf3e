/*
 * Builds the pages of the owner's settings and hands them to one settings screen. Several creators
 * return both pieces for display and handlers: the pieces go into `pages` or the account rows, and
 * the rest goes into `parts`, so that buttons on a page find their handler. Pages and rows of the
 * core come first, those of extensions last. The till must exist before this runs, because photos,
 * reasons, training and the app update are taken from it.
 */
import { createAccountInvites } from '../../access/account-invites.ts'
import { createAccountSecurity } from '../../access/account-security.ts'
import { createEnrollScreen } from '../../access/enroll-screen.ts'
import { createRolesUI } from '../../access/roles-editor.ts'
import { createStaffAccess } from '../../access/staff-access.ts'
import { chargingNotice } from '../../accounts/account-method.ts'
import { createChargesPreset } from '../../catalogue/charges-preset.ts'
import { createEntityTable } from '../../catalogue/entity-table.ts'
import { createPaymentMethods } from '../../catalogue/payment-methods.ts'
import { createStoreForm } from '../../catalogue/store-form.ts'
import type { Screen } from '../../client/screen.ts'
import { createFleetPanel } from '../../device/fleet/fleet-panel.ts'
import { stationsRow } from '../../plugins/production/settings-row.ts'
import { tablesRow } from '../../plugins/restaurant/settings-row.ts'
import { createCustomizationUI } from '../../settings/customization.ts'
import { createDataPages } from '../../settings/data-pages.ts'
import { createFiscalPage } from '../../settings/fiscal-page.ts'
import { createListPages } from '../../settings/list-pages.ts'
import { createOrderTypeSettings } from '../../settings/order-types-page.ts'
import { createOrderSettings } from '../../settings/orders-page.ts'
import { createPluginsUI } from '../../settings/plugins-sheet.ts'
import { createPrepaidSettings } from '../../settings/prepaid-page.ts'
import { createPrinterPanel } from '../../settings/printer-panel.ts'
import { createProofSettings } from '../../settings/proof-settings.ts'
import { createSettings } from '../../settings/settings.ts'
import { createSettingsForm } from '../../settings/settings-form.ts'
import type { SettingsPages } from '../../settings/settings-page.ts'
import { createShopPages } from '../../settings/shop-pages.ts'
import { createStoreRules } from '../../settings/store-rules.ts'
import { createTeamPage } from '../../settings/team-page.ts'
import { createConfigTransfer } from '../../setup/config-transfer.ts'
import { createProfileSheet } from '../../setup/profile-sheet.ts'
import { createRejectionsPanel } from '../../shell/rejections-panel.ts'
import { createReplenishSettings } from '../../stock/replenish-settings.ts'
import type { Core } from '../core.ts'
import { openPersonForm } from './new-person.ts'
import type { Till } from './till.ts'

/** Wires the owner's settings, including pages that other parts add. */
export function createSettingsScreen({ client, identity, platform, slots, extensions }: Core, till: Till) {
  // The row is taken out for `accountRows` below, while everything else stays together as a screen
  // part. The same split is used for account security, proofs, shop pages and restocking.
  const { inviteRow, ...invitations } = createAccountInvites(client)
  const { securityRow, ...account } = createAccountSecurity(client)
  const access = createStaffAccess(client)
  const roles = createRolesUI(client)
  const { head, paymentMethods } = createPaymentMethods(client, till.photos)
  const { stores } = createStoreForm(client)
  const { proofGroups, ...proofs } = createProofSettings(client)
  const rules = createStoreRules(client)
  const orderTypes = createOrderTypeSettings(client, {
    chargingNotice: () => chargingNotice(client),
    newCustomer: (prefill, onSaved) => openPersonForm(client, 'customers', { prefill, onSaved, asDialog: true }),
  })
  const plugins = createPluginsUI(client)
  const custom = createCustomizationUI(client, {
    document: platform.page,
    orderTypesSubtitle: orderTypes.subtitle,
  })
  const orders = createOrderSettings(client)
  const prepaid = createPrepaidSettings(client)
  const fiscal = createFiscalPage(client, createChargesPreset(client))
  const { pages: shopPages, ...shop } = createShopPages(client, { ...till.photos, ...rules })
  const { replenishSettings, ...restocking } = createReplenishSettings(client)

  const fleet = createFleetPanel(client, {
    latestVersion() {
      // The check starts in a later task, so this call returns at once with the version known so
      // far. What the check finds can only show at a later call.
      setTimeout(() => void till.appUpdate.check())
      return till.appUpdate.latestVersion()
    },
    online: platform.online,
  })
  // A missing API address becomes '/', which resolves to the root of the page's origin. A relative
  // path is resolved against the page's base, and an absolute address keeps its own host.
  const enrolling = createEnrollScreen(client, () => new URL(platform.apiUrl() || '/', platform.page.baseURI).href)

  // The extensions are read once, here, so their pages must be registered before this function
  // runs. If two extensions supply the same key, the later one wins; with none, the result is an
  // empty object.
  const extensionPages: Partial<SettingsPages> = Object.assign({}, ...extensions.at('settingsPages'))
  // Order decides which page wins: extension pages come last and replace a core page with the same
  // key. The full `SettingsPages` type makes the compiler demand an entry for each required page,
  // while `extensionPages` may hold just some.
  const pages: SettingsPages = {
    display: null,
    ...shopPages,
    ...createListPages(client, {
      entityTable: createEntityTable(client, { paymentMethods, stores }),
      paymentHead: head,
      proofGroups,
      reasonsPanel: till.reasons.reasonsPanel,
      replenishSettings,
    }),
    ...createDataPages(client, {
      deviceName: fleet.deviceName,
      panels: [fleet.panel, createRejectionsPanel(client, platform.online)],
    }),
    fiscal: fiscal.page,
    orderTypes: orderTypes.page,
    orders: orders.page,
    prepaid: prepaid.page,
    customization: custom.page,
    printers: createPrinterPanel(client, platform.bridge),
    team: createTeamPage(client, { ...access, ...fleet, roleList: roles.list }),
    ...extensionPages,
  }
  const settings = createSettings(client, {
    ...createSettingsForm(client),
    pages,
    pluginContent: () => slots.render('settings.section'),
    deviceRows: [fleet.enrollRow],
    mayDisconnect: identity.mayDisconnect,
    accountRows: [
      till.training.navRow,
      inviteRow,
      securityRow,
      plugins.navRow,
      () => tablesRow(client),
      () => stationsRow(client),
      () => extensions.at('settingsRow').map((row) => row()),
    ],
  })
  // The panel and rows of the fleet are already placed above, so only its actions are listed here.
  // `satisfies` checks the shape without widening the inferred type.
  return {
    parts: [
      settings,
      invitations,
      account,
      access,
      roles,
      createProfileSheet(client),
      createConfigTransfer(client, platform),
      shop,
      rules,
      fiscal,
      orders,
      prepaid,
      proofs,
      custom,
      plugins,
      orderTypes,
      restocking,
      enrolling,
      { actions: fleet.actions },
    ],
  } satisfies Screen
}
