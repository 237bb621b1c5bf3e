/*
 * Puts the catalogue page together from separately created forms, tables and lists, and draws the
 * tab that client.page.tab names. Items and promotions bring their own editor and list, while the
 * other tabs share an entity editor and an entity table that work from one map of forms. The
 * buttons name an action and a record, and the action table sends both to editRecord. The returned
 * screen passes on several of the created pieces as parts.
 */
import type { ActionTable, Client } from '../client/client.ts'
import type { Screen } from '../client/screen.ts'
import { t } from '../i18n.ts'
import type { LabelSelection } from '../stock/label-selection.ts'
import { classes, type Markup } from '../ui/html.ts'
import { uiIcon } from '../ui/icons.ts'
import { type Buttons, ghost, listRow, type Option, primary, tabs } from '../ui/kit.ts'
import { live } from '../ui/live.ts'
import { pageSearch } from '../ui/states.ts'
import { pageHeading } from '../ui/tables.ts'
import { createChargesPreset } from './charges-preset.ts'
import { createEntityForms, type EntityForms } from './entity-forms.ts'
import { createEntityTable } from './entity-table.ts'
import { createItemForm, type ItemFormDeps } from './item-form.ts'
import { createItemList, type ItemListDeps } from './item-list.ts'
import { createItemsCSV } from './items-csv.ts'
import { createPaymentMethods, type PaymentMethodsDeps } from './payment-methods.ts'
import { createPeopleForms, type PeopleDeps } from './people-forms.ts'
import { createPromotionsUI } from './promotions.ts'
import { createSimpleForms } from './simple-forms.ts'
import { createStoreForm } from './store-form.ts'

/** The catalogue page: items, categories, taxes, discounts, promotions and payment methods. */

const TABS = ['items', 'categories', 'taxes', 'discounts', 'promotions', 'paymentMethods'] as const
type Tab = (typeof TABS)[number]

/**
 * One deps object goes whole to four of the factories below, so it must satisfy all of their
 * interfaces. The label selection is what this page uses itself.
 */
interface CatalogueDeps extends ItemListDeps, ItemFormDeps, PaymentMethodsDeps, PeopleDeps {
  labels: LabelSelection
}

export function createCatalogue(client: Client, deps: CatalogueDeps) {
  const methods = createPaymentMethods(client, deps)
  const store = createStoreForm(client)
  // The editor and the table both get this object, so a form added here reaches both. Stores have
  // a form but no tab: editRecord can still open it when an element names that entity.
  const forms: EntityForms = {
    ...createSimpleForms(client),
    ...createPeopleForms(client, deps),
    paymentMethods: methods.paymentMethods,
    stores: store.stores,
  }
  const { editEntity } = createEntityForms(client, forms)
  const entityTable = createEntityTable(client, forms)
  const itemList = createItemList(client, deps)
  const itemForm = createItemForm(client, deps)
  const csv = createItemsCSV(client)
  const charges = createChargesPreset(client)
  const promotions = createPromotionsUI(client)

  // A missing or unknown tab falls back to items. With page.tab set to 'stores', for example, the
  // items are shown.
  const currentTab = (): Tab => TABS.find((tab) => tab === client.page.tab) ?? 'items'

  /** Singular and plural of what a tab lists. */
  function tabLabels(tab: Tab): { label: string; plural: string } {
    if (tab === 'items') return { label: t('common.item'), plural: t('tab.items') }
    if (tab === 'promotions') return { label: t('promo.label'), plural: t('promo.plural') }
    // A tab without a form still gets labels: the general word for adding, and its own id as the
    // plural.
    return forms[tab]?.() ?? { label: t('common.add'), plural: tab }
  }

  /** Forms of items and promotions. All other records share one. */
  const editors: Readonly<Record<string, (id?: string) => void>> = {
    items: itemForm.editItem,
    promotions: promotions.editPromotion,
  }
  // Entities without an editor of their own go to the shared one. A call without an id opens the
  // form for a new record.
  const editRecord = (entity = '', id?: string) => (editors[entity] ? editors[entity](id) : editEntity(entity, id))

  function renderList(tab: Tab): Markup {
    if (tab === 'items') return itemList()
    return tab === 'promotions' ? promotions.table() : entityTable(tab)
  }

  function importMenuRow(): Markup | false {
    // Without an envelope both values are undefined, and the role alone decides.
    const { demo, principal } = client.envelope ?? {}
    // Photos of menus are read through the server: for owners only, and never for a till.
    if (client.role() !== 'owner' || demo || principal?.kind === 'device') return false
    return listRow({
      title: t('mi.open'),
      subtitle: t('mi.openHelp'),
      leading: uiIcon('camera'),
      action: 'import-menu',
      className: 'menu-import',
    })
  }

  /** Shown between the search and the list. */
  function renderListHeader(tab: Tab): readonly (Markup | false)[] {
    if (tab === 'items') return [importMenuRow(), deps.labels.selectionBar()]
    // For anyone but an owner the list holds false, so the panel is left out.
    if (tab === 'taxes') return [client.role() === 'owner' && charges.chargesPresetPanel()]
    return tab === 'paymentMethods' ? methods.head() : []
  }

  function tabOption(id: Tab): Option {
    const label = tabLabels(id).plural
    // The arrow and the hint appear only for those who can view the settings. The option's id is
    // the same either way, so the tab action gets the same value.
    if (id !== 'paymentMethods' || !client.canView('settings')) return { id, label }
    return { id, label: `${label} ↗`, attrs: { title: t('nav.inSettings') } }
  }

  function renderCatalog(): Markup {
    // Read once per drawing, so that the button, the selected tab, the header and the list agree.
    const tab = currentTab()
    const buttons: Buttons = [
      primary(tabLabels(tab).label, 'new-entity', tab, { icon: 'plus' }),
      tab === 'items' && [
        ghost(t('catalog.import'), 'import-items', { icon: 'upload' }),
        ghost('CSV', 'export-items', { icon: 'download' }),
        deps.labels.toolbar(),
      ],
    ]
    return live(
      'main',
      {
        class: classes('main office headed catalogue', deps.labels.pageClasses()),
        'data-page': `catalog/${tab}`,
      },
      pageHeading('', '', buttons),
      tabs({
        label: t('nav.catalog'),
        action: 'tab',
        value: tab,
        options: TABS.map(tabOption),
      }),
      pageSearch(t('catalog.search')),
      renderListHeader(tab),
      renderList(tab),
    )
  }

  // The two actions read different attributes. The button for a new record carries the tab in its
  // id, such as 'taxes', and names no record; an edit carries the entity and the record's id
  // separately.
  const actions: ActionTable = {
    'new-entity': ({ dataset }) => editRecord(dataset.id),
    'edit-entity': ({ dataset }) => editRecord(dataset.entity, dataset.id),
  }
  return {
    pages: { catalog: renderCatalog },
    actions,
    parts: [itemForm, csv, charges, methods, store],
  } satisfies Screen
}
