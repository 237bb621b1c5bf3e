import { isActive } from '../../shared/core/validate.ts'
import { loadedPlugins } from '../../shared/plugins/loader.ts'
import { pluginStoreOverrides } from '../../shared/plugins/switches.ts'
import { isOrderTax } from '../../shared/receipts/charges.ts'
import { pluginActive } from '../../shared/schemas/hooks.ts'
import type { Store } from '../../shared/schemas/stores.ts'
import type { Client } from '../client/client.ts'
import type { FieldListener, Screen } from '../client/screen.ts'
import { formatNumber, isLanguage, LANGUAGE_NAMES, t } from '../i18n.ts'
import { fieldGroup } from '../ui/fields.ts'
import { attributes, type Content, html, type Markup } from '../ui/html.ts'
import { type IconName, uiIcon } from '../ui/icons.ts'
import { chips, listGroup, listRow } from '../ui/kit.ts'
import { searchBox } from '../ui/states.ts'
import { activeStores } from './plugin-changes.ts'
import type { SettingsKey, SettingsPage } from './settings-page.ts'

/** One page of short cuts to what shapes the shop, each with how it stands, found by any word that one thinks of. */

interface Card<Id = CardId> {
  id: Id
  icon: IconName
  /** Either what it does, or the page that it opens, with the part of it to bring into view. */
  action?: string
  page?: SettingsKey
  block?: string
}

const CARDS = {
  shop: [
    { id: 'profiles', icon: 'tiles', action: 'profile-open' },
    { id: 'configExport', icon: 'download', action: 'config-export' },
    { id: 'configImport', icon: 'upload', action: 'config-import' },
    { id: 'plugins', icon: 'plugins', action: 'plugins-open' },
    { id: 'receipt', icon: 'receipt', page: 'receipt' },
    { id: 'taxes', icon: 'fiscal', page: 'fiscal' },
    { id: 'stock', icon: 'stock', page: 'stock' },
  ],
  checkout: [
    { id: 'paymentMethods', icon: 'card', page: 'paymentMethods' },
    { id: 'proofPhoto', icon: 'camera', page: 'paymentMethods', block: '[data-proof-methods]' },
    { id: 'proofTags', icon: 'reasons', page: 'paymentMethods', block: '[data-proof-tags]' },
    { id: 'orderTypes', icon: 'orderTypes', page: 'orderTypes' },
  ],
} as const satisfies Record<string, readonly Card<string>[]>

type CardId = (typeof CARDS)[keyof typeof CARDS][number]['id']
const ALL: readonly Card[] = Object.values(CARDS).flat()

const fold = (text: string): string =>
  text
    .normalize('NFD')
    .replace(/[\u0300-\u036f]/g, '')
    .toLowerCase()

/** Every word of the search occurs in it, whatever the accents. */
export const matches = (haystack: string, search: string): boolean =>
  fold(search)
    .split(/\s+/)
    .every((word) => haystack.includes(word))

interface CustomizationDeps {
  document: Document
  orderTypesSubtitle(): string
}

export function createCustomizationUI(client: Pick<Client, 'state' | 'render'>, deps: CustomizationDeps) {
  let search = ''
  /** Empty: all of them. */
  let chosenStore = ''

  const stores = (): readonly Store[] =>
    activeStores(client.state).filter(({ id }) => !chosenStore || id === chosenStore)

  function pluginsState(): string {
    const { state } = client
    const activeIn = (id: string) => stores().filter((store) => pluginActive(state, id, store.id))
    const on = loadedPlugins().filter(({ id }) => activeIn(id).length > 0)
    const own = on.filter(({ id }) =>
      activeIn(id).some((store) => pluginStoreOverrides(state, id, store.id).length > 0),
    )
    const texts = [
      t('cus.plugins.active', { count: on.length }),
      own.length && t('cus.plugins.own', { count: own.length }),
    ]
    return texts.filter(Boolean).join(' · ')
  }

  const stateOf: Record<CardId, () => string> = {
    profiles: () => t('cus.profiles.state'),
    configExport: () => t('cus.configExport.state'),
    configImport: () => t('cus.configImport.state'),
    plugins: pluginsState,
    receipt() {
      const { receiptLanguage } = client.state.settings
      return isLanguage(receiptLanguage) ? LANGUAGE_NAMES[receiptLanguage] : t('lang.device')
    },
    taxes() {
      const here = ({ storeIds }: { storeIds?: string[] }) =>
        !storeIds?.length || stores().some(({ id }) => storeIds.includes(id))
      const count = client.state.taxes.filter((tax) => isOrderTax(tax) && isActive(tax) && here(tax)).length
      return count ? t('cus.taxes.active', { count }) : t('cus.taxes.none')
    },
    stock() {
      const threshold = Number(client.state.settings.lowStockThreshold ?? 5) || 0
      return threshold > 0 ? t('cus.stock.threshold', { count: formatNumber(threshold) }) : t('cus.stock.off')
    },
    paymentMethods: () => t('office.sub.methods', { count: client.state.paymentMethods.filter(isActive).length }),
    proofPhoto() {
      const asks = client.state.paymentMethods.filter((one) => isActive(one) && one.proofPhoto === 'required')
      return asks.length ? t('cus.proof.required', { count: asks.length }) : t('cus.proof.none')
    },
    proofTags() {
      const tags = new Set(stores().flatMap(({ proofTags = [] }) => proofTags))
      return tags.size ? t('cus.tags.count', { count: tags.size }) : t('cus.tags.none')
    },
    orderTypes: deps.orderTypesSubtitle,
  }

  function cardRow({ id, icon, action }: Card): Markup {
    const title = t(`cus.${id}.title`)
    const haystack = fold(`${title} ${t(`cus.${id}.keywords`)}`)
    return listRow({
      leading: uiIcon(icon),
      title,
      subtitle: stateOf[id](),
      action: action ?? 'custom-go',
      id,
      attrs: { 'data-cus-card': haystack, hidden: !matches(haystack, search) },
    })
  }

  function group(key: keyof typeof CARDS): Markup {
    const cards: readonly Card[] = CARDS[key]
    const rows = cards.map(cardRow)
    const none = rows.every((row) => /^<button[^>]* hidden/.test(row.text))
    return fieldGroup(t(`cus.group.${key}`), listGroup(rows), { attrs: { 'data-cus-group': key, hidden: none } })
  }

  function storeChips(): Markup | false {
    const all = activeStores(client.state)
    if (!all.some(({ id }) => id === chosenStore)) chosenStore = ''
    if (all.length < 2) return false
    return chips({
      label: t('cus.store'),
      action: 'custom-store',
      value: chosenStore,
      options: [{ id: '', label: t('plugins.allStores') }, ...all.map(({ id, name }) => ({ id, label: name || id }))],
    })
  }

  function body(): Content {
    const shops = storeChips()
    const groups = [group('shop'), group('checkout')]
    const none = ALL.every(({ id }) => !matches(fold(`${t(`cus.${id}.title`)} ${t(`cus.${id}.keywords`)}`), search))
    return [
      html`<p class="muted">${t('cus.help')}</p>`,
      searchBox(search, t('cus.search'), 'cusSearch'),
      shops,
      groups,
      html`<p class="muted" data-cus-empty ${attributes({ hidden: !none })}>${t('cus.empty')}</p>`,
    ]
  }

  /** Nothing is drawn again: the field keeps its caret. */
  function filter({ value }: HTMLInputElement): void {
    search = value
    const { document } = deps
    const cards = [...document.querySelectorAll<HTMLElement>('[data-cus-card]')]
    for (const card of cards) card.hidden = !matches(card.dataset.cusCard ?? '', search)
    for (const one of document.querySelectorAll<HTMLElement>('[data-cus-group]')) {
      one.hidden = !one.querySelector('[data-cus-card]:not([hidden])')
    }
    const nothing = document.querySelector<HTMLElement>('[data-cus-empty]')
    if (nothing) nothing.hidden = cards.some((card) => !card.hidden)
  }

  /** As a tap on the page's own row: what wasn't saved is asked about there. */
  function go({ dataset }: HTMLElement): void {
    const card = ALL.find(({ id }) => id === dataset.id)
    if (!card?.page) return
    deps.document.querySelector<HTMLElement>(`.settings-nav [data-action="tab"][data-id="${card.page}"]`)?.click()
    const { block } = card
    if (block) requestAnimationFrame(() => deps.document.querySelector(block)?.scrollIntoView({ block: 'start' }))
  }

  function chooseStore({ dataset }: HTMLElement): void {
    chosenStore = dataset.id ?? ''
    client.render()
  }

  const page: SettingsPage = {
    icon: 'customization',
    title: () => t('cus.title'),
    summary: () => t('cus.sub'),
    body,
  }
  const input: readonly FieldListener[] = [{ in: 'page:settings', on: '#cusSearch', run: filter }]
  return { page, input, actions: { 'custom-go': go, 'custom-store': chooseStore } } satisfies Screen &
    Record<string, unknown>
}
