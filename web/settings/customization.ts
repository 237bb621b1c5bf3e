/*
 * Builds a settings page of shortcuts, where each card shows a short summary of the current setup
 * and leads to the place where it is changed. The search text and the chosen store live in the
 * closure, so they outlast a redraw. Drawing a page computes the summaries and the hidden cards
 * anew, while typing only toggles elements already on the page. Both ways use the same folded text
 * and the same `matches`, so they agree on what is found.
 */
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

/** A searchable page of shortcuts to the shop's setup, each with its current state. */

interface Card<Id = CardId> {
  id: Id
  icon: IconName
  /** Cards either run an action, or open a page and scroll to a block on it. */
  action?: string
  page?: SettingsKey
  /**
   * A CSS selector, looked up after the page has been opened.
   */
  block?: string
}

/**
 * The literal types kept by `as const` are the source of `CardId`, so a new card here also demands
 * an entry in `stateOf`. The check uses `Card<string>` because `CardId` is itself derived from
 * this table.
 */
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
const ALL_CARDS: readonly Card[] = Object.values(CARDS).flat()

/** Drops accents and case, so that texts can be searched. */
const fold = (text: string): string =>
  text
    .normalize('NFD')
    .replace(/[\u0300-\u036f]/g, '')
    .toLowerCase()

/** True if `haystack`, which must be folded, contains every word of the search. */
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
  /** Empty for all stores. */
  let chosenStore = ''

  // Summaries that depend on a store go through this list. An empty choice lets all active stores
  // pass.
  const stores = (): readonly Store[] =>
    activeStores(client.state).filter(({ id }) => !chosenStore || id === chosenStore)

  function pluginsSummary(): string {
    const { state } = client
    const storesWithPlugin = (pluginId: string) => stores().filter((store) => pluginActive(state, pluginId, store.id))
    // A plugin counts once if it is active in at least one of the chosen stores, no matter in how
    // many. It counts as customized if one of those stores has overrides for it.
    const enabled = loadedPlugins().filter(({ id }) => storesWithPlugin(id).length > 0)
    const customized = enabled.filter(({ id }) =>
      storesWithPlugin(id).some((store) => pluginStoreOverrides(state, id, store.id).length > 0),
    )
    const texts = [
      t('cus.plugins.active', { count: enabled.length }),
      customized.length && t('cus.plugins.own', { count: customized.length }),
    ]
    // Without customized plugins the second text is 0, which must be filtered out so that it isn't
    // printed.
    return texts.filter(Boolean).join(' · ')
  }

  const stateOf: Record<CardId, () => string> = {
    profiles: () => t('cus.profiles.state'),
    configExport: () => t('cus.configExport.state'),
    configImport: () => t('cus.configImport.state'),
    plugins: pluginsSummary,
    receipt() {
      // A missing or unknown language means that the receipt follows the device.
      const { receiptLanguage } = client.state.settings
      return isLanguage(receiptLanguage) ? LANGUAGE_NAMES[receiptLanguage] : t('lang.device')
    },
    taxes() {
      // A tax without a list of stores applies everywhere. One with a list counts if it names at
      // least one of the chosen stores.
      const appliesToStores = ({ storeIds }: { storeIds?: string[] }) =>
        !storeIds?.length || stores().some(({ id }) => storeIds.includes(id))
      const count = client.state.taxes.filter((tax) => isOrderTax(tax) && isActive(tax) && appliesToStores(tax)).length
      return count ? t('cus.taxes.active', { count }) : t('cus.taxes.none')
    },
    stock() {
      // An unset threshold means 5, while a stored 0 or a value that isn't a number turns the
      // warning off.
      const threshold = Number(client.state.settings.lowStockThreshold ?? 5) || 0
      return threshold > 0 ? t('cus.stock.threshold', { count: formatNumber(threshold) }) : t('cus.stock.off')
    },
    paymentMethods: () => t('office.sub.methods', { count: client.state.paymentMethods.filter(isActive).length }),
    proofPhoto() {
      const methods = client.state.paymentMethods.filter(
        (method) => isActive(method) && method.proofPhoto === 'required',
      )
      return methods.length ? t('cus.proof.required', { count: methods.length }) : t('cus.proof.none')
    },
    proofTags() {
      // The set counts a tag once even if several stores use it: `a, b` in one store and `b, c` in
      // another make 3.
      const tags = new Set(stores().flatMap(({ proofTags = [] }) => proofTags))
      return tags.size ? t('cus.tags.count', { count: tags.size }) : t('cus.tags.none')
    },
    orderTypes: deps.orderTypesSubtitle,
  }

  function cardRow({ id, icon, action }: Card): Markup {
    const title = t(`cus.${id}.title`)
    // Folded once here and kept in the `data-cus-card` attribute, where `filterCards` reads it
    // again while the user types.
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

  function cardGroup(key: keyof typeof CARDS): Markup {
    const cards: readonly Card[] = CARDS[key]
    const rows = cards.map(cardRow)
    // Reads the finished markup of the rows, so it depends on `listRow` giving a `button` whose
    // opening tag carries `hidden`. A group with no visible row is hidden together with its
    // heading.
    const isEmpty = rows.every((row) => /^<button[^>]* hidden/.test(row.text))
    return fieldGroup(t(`cus.group.${key}`), listGroup(rows), { attrs: { 'data-cus-group': key, hidden: isEmpty } })
  }

  /** Chooses all stores again if the chosen one was closed. False if there is only one store. */
  function storeChips(): Markup | false {
    const allStores = activeStores(client.state)
    // This changes the choice during a render, so it has to run before anything that reads
    // `stores()`.
    if (!allStores.some(({ id }) => id === chosenStore)) chosenStore = ''
    if (allStores.length < 2) return false
    return chips({
      label: t('cus.store'),
      action: 'custom-store',
      value: chosenStore,
      options: [
        { id: '', label: t('plugins.allStores') },
        ...allStores.map(({ id, name }) => ({ id, label: name || id })),
      ],
    })
  }

  function body(): Content {
    // Must come before the card groups, although it is shown after the search box: it may reset a
    // closed store, and the summaries would otherwise be computed for that store and find nothing.
    const shops = storeChips()
    const groups = [cardGroup('shop'), cardGroup('checkout')]
    // An empty search splits into one empty word, which each text contains, so the cards show and
    // the note stays hidden.
    const isEmpty = ALL_CARDS.every(
      ({ id }) => !matches(fold(`${t(`cus.${id}.title`)} ${t(`cus.${id}.keywords`)}`), search),
    )
    return [
      html`<p class="muted">${t('cus.help')}</p>`,
      searchBox(search, t('cus.search'), 'cusSearch'),
      shops,
      groups,
      html`<p class="muted" data-cus-empty ${attributes({ hidden: !isEmpty })}>${t('cus.empty')}</p>`,
    ]
  }

  /** Hides cards without redrawing the page, so that the search field keeps its caret. */
  function filterCards({ value }: HTMLInputElement): void {
    // Kept for the next redraw, which would otherwise show the hidden cards again.
    search = value
    const { document } = deps
    const cards = [...document.querySelectorAll<HTMLElement>('[data-cus-card]')]
    for (const card of cards) card.hidden = !matches(card.dataset.cusCard ?? '', search)
    for (const section of document.querySelectorAll<HTMLElement>('[data-cus-group]')) {
      // Runs after the loop over the cards, because it looks for a card that is still visible.
      section.hidden = !section.querySelector('[data-cus-card]:not([hidden])')
    }
    const emptyNote = document.querySelector<HTMLElement>('[data-cus-empty]')
    if (emptyNote) emptyNote.hidden = cards.some((card) => !card.hidden)
  }

  /** Clicks the page's own row, which asks about unsaved changes first. */
  function openCard({ dataset }: HTMLElement): void {
    const card = ALL_CARDS.find(({ id }) => id === dataset.id)
    // Cards with their own action have no page and need nothing here.
    if (!card?.page) return
    deps.document.querySelector<HTMLElement>(`.settings-nav [data-action="tab"][data-id="${card.page}"]`)?.click()
    const { block } = card
    // The click may redraw the settings, so the block is looked up in the next frame. If it isn't
    // there, for example because the user stayed to save changes, nothing scrolls.
    if (block) requestAnimationFrame(() => deps.document.querySelector(block)?.scrollIntoView({ block: 'start' }))
  }

  function chooseStore({ dataset }: HTMLElement): void {
    // The chip for all stores has an empty id, which clears the choice. Unlike a search, this
    // needs a full redraw, since the summaries change.
    chosenStore = dataset.id ?? ''
    client.render()
  }

  const page: SettingsPage = {
    icon: 'customization',
    // Functions rather than fixed texts, so that the title and the summary follow a change of
    // language.
    title: () => t('cus.title'),
    summary: () => t('cus.sub'),
    body,
  }
  const input: readonly FieldListener[] = [{ in: 'page:settings', on: '#cusSearch', run: filterCards }]
  return { page, input, actions: { 'custom-go': openCard, 'custom-store': chooseStore } } satisfies Screen &
    Record<string, unknown>
}
