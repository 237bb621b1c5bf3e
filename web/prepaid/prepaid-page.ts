/*
 * Draws the prepaid page: the totals by kind, the lots that expire next, the value items and a
 * search by the end of a card code. Figures come from `loadReport`, while names and card lots come
 * from `client.state`. The chosen shop and the typed search text are kept between renders. A
 * change of shop draws the whole page again, but typing in the search refills only the history.
 */
import { findById } from '../../shared/core/validate.ts'
import { prepaidCsv } from '../../shared/prepaid/csv.ts'
import type { LotMove } from '../../shared/prepaid/moves.ts'
import { accountLabel, type PrepaidReport, type UpcomingLot } from '../../shared/prepaid/report.ts'
import type { Item } from '../../shared/schemas/items.ts'
import { nameOfStore } from '../../shared/state/store-name.ts'
import { accountCode, cardTail } from '../../shared/value/cards.ts'
import { lotKind, prepaidLots } from '../../shared/value/lots.ts'
import type { PrepaidLot } from '../../shared/value/rows.ts'
import { canRefund } from '../client/can-refund.ts'
import type { ActionTable, Client } from '../client/client.ts'
import { dayOf } from '../client/page-memory.ts'
import type { Screen } from '../client/screen.ts'
import { formatDate, t } from '../i18n.ts'
import { DEFAULT_WINDOW_DAYS } from '../sales/older-receipts.ts'
import { downloadAccountantFile } from '../shell/accountant-file.ts'
import { type Column, columnTable } from '../ui/column-table.ts'
import { textField } from '../ui/fields.ts'
import { type Content, fill, html, type Markup } from '../ui/html.ts'
import { ghost, listGroup, listRow, panel, textButton } from '../ui/kit.ts'
import { headlineAmount } from '../ui/money-sheet.ts'
import { reportStoreAccess, shopChips } from '../ui/report-stores.ts'
import { notice } from '../ui/states.ts'
import { pageHeading } from '../ui/tables.ts'
import { createReportLoader } from './served-prepaid.ts'
import { createValueItemSheet, type ValueFieldSet } from './value-item-sheet.ts'
import { dayAndYear } from './value-words.ts'

/** The prepaid page: value that the shop still owes, by kind and by expiry, and the history of a card. */

type PageClient = Pick<Client, 'money'> &
  Parameters<typeof canRefund>[0] &
  Parameters<typeof downloadAccountantFile>[0] &
  Parameters<typeof createReportLoader>[0] &
  Parameters<typeof createValueItemSheet>[0]

interface PrepaidPageDeps {
  document: Document
  storeAllowed(storeId: string): boolean
  valueFields: ValueFieldSet
}

/**
 * The search waits for this many characters, and the field gets the same number as its limit.
 */
const TAIL_LENGTH = 4
type KindRow = PrepaidReport['byType'][number]

export function createPrepaidPage(client: PageClient, deps: PrepaidPageDeps) {
  const { money } = client
  // The page uses the report as soon as the call returns; the callback lets the loader have the
  // page drawn again.
  const loadReport = createReportLoader(client, () => client.render())
  const itemSheet = createValueItemSheet(client, deps.valueFields)
  // The shop as it was last tapped, which may no longer be allowed. Read it through
  // `selectedShop`, which falls back to the first option.
  let storeId = ''
  let last4 = ''

  /** Without “all shops”, if the user may only see some of them. */
  const shopOptions = () => reportStoreAccess(client.state.stores, deps.storeAllowed, '').options(storeId)
  /** The previous member may have chosen a shop that this one doesn't manage. */
  const selectedShop = () => (findById(shopOptions(), storeId) ?? shopOptions()[0])?.id ?? ''
  // Gives `false` without the right to refund. Spread into a row, that adds nothing, so the row
  // can't be tapped.
  const adjustAction = (lotId: string) => canRefund(client) && { action: 'prepaid-adjust', id: lotId }
  const expiryText = (expiresAt: string | null) => `${t('prepaid.expires')} ${dayAndYear(expiresAt)}`
  const emptyText = (text: string) => html`<p class="muted">${text}</p>`

  // The use column is net of returns: 100 consumed and 30 returned show as 70. The expiry column
  // adds `residual` to the expired amount. Without any kinds the table is dropped, but the
  // headline stays.
  function outstanding({ byType, totals }: PrepaidReport): Markup {
    const moneyColumn = (label: string, value: (row: KindRow) => number, main = false): Column<KindRow> => {
      return { label, type: 'money', value, main }
    }
    const figure = headlineAmount({
      label: t('prepaid.page.outstanding'),
      amount: money(totals.liability),
      notes: [t('prepaid.page.totalHelp')],
    })
    const kinds = columnTable<KindRow>({
      caption: t('prepaid.page.outstanding'),
      money,
      rows: byType,
      columns: [
        { label: t('common.type'), type: 'text', value: ({ type }) => t(`prepaid.type.${type}`) },
        moneyColumn(t('prepaid.move.issue'), ({ issued }) => issued),
        moneyColumn(t('prepaid.move.use'), ({ consumed, returned }) => consumed - returned),
        moneyColumn(t('prepaid.move.refund'), ({ refunded }) => refunded),
        moneyColumn(t('prepaid.move.adjust'), ({ adjusted }) => adjusted),
        moneyColumn(t('prepaid.move.expire'), ({ expired, residual }) => expired + residual),
        moneyColumn(t('prepaid.left'), ({ liability }) => liability, true),
      ],
    })
    return html`<section class="panel outstanding">${figure}${byType.length > 0 && kinds}</section>`
  }

  /** Names the holder by the account of the lot itself, since the report masks it. */
  function upcomingRow({ lotId, type, remaining, units, expiresAt }: UpcomingLot, lots: readonly PrepaidLot[]): Markup {
    // The caller passes `lots` in, so the list is built once per render and not once per row. A
    // lot that isn't in it has no account to name.
    const account = lots.find((lot) => lot.lotId === lotId)?.account ?? ''
    return listRow({
      title: `${t(`prepaid.type.${type}`)} · ${accountLabel(client.state, account).replace('card:', '')}`,
      subtitle: expiryText(expiresAt),
      trailing: units === undefined ? money(remaining) : t('prepaid.unitsLeft', { count: units }),
      ...adjustAction(lotId),
    })
  }

  // Only the plus is added here; a negative amount relies on `money` for its sign, and zero gets
  // none.
  const moveRow = ({ kind, at, amount }: LotMove): Markup =>
    listRow({
      title: t(`prepaid.move.${kind}`),
      subtitle: at && formatDate(at),
      trailing: html`<span class="amount moved">${amount > 0 && '+'}${money(amount)}</span>`,
    })

  // Finds cards by the last characters of their code, in any letter case. Two cards can share an
  // ending, and then the lots and moves of both are listed together.
  function cardHistory(): Content {
    const query = last4.trim().toUpperCase()
    // Too short a search shows nothing at all, so the message about an unknown card doesn't appear
    // while someone is still typing.
    if (query.length < TAIL_LENGTH) return ''
    const lots = prepaidLots(client.state, { at: client.now() }).filter(
      ({ account }) => accountCode(account) !== null && cardTail(accountCode(account)) === query,
    )
    if (!lots.length) return emptyText(t('prepaid.page.noCard'))
    // One card can hold several lots. Without the set, its report would be loaded and its moves
    // listed once for each lot: three lots would show every move three times.
    const accounts = new Set(lots.map(({ account }) => account))
    const rows = lots.map((lot) =>
      listRow({
        title: `${t(`prepaid.type.${lotKind(lot)}`)} ****${query}`,
        subtitle: expiryText(lot.expiresAt),
        trailing: money(lot.remaining),
        ...adjustAction(lot.lotId),
      }),
    )
    // One report per card, asked for by its code. A report without a `card` adds no moves, and the
    // lots above are still listed.
    const moves = [...accounts].flatMap((account) => loadReport({ code: accountCode(account) ?? '' }).card?.moves ?? [])
    return listGroup([...rows, ...moves.map(moveRow)])
  }

  const itemRow = ({ id, name, price, value }: Item): Markup =>
    listRow({
      title: name,
      subtitle: t(`prepaid.type.${value?.type ?? 'stored'}`),
      trailing: value?.amountMode === 'free' ? t('prepaid.item.freeShort') : money(price),
      ...(client.can('catalog.write') && { action: 'prepaid-item', id }),
    })

  function renderPrepaid(): Markup {
    const { state } = client
    const at = client.now()
    const report = loadReport({ storeId: selectedShop() })
    const lots = prepaidLots(state, { at })
    // An item without the `active` flag counts as active; only an explicit `false` hides it.
    const items = state.items.filter(({ kind, active, deleted }) => kind === 'value' && active !== false && !deleted)
    // A missing setting becomes NaN, and `||` replaces NaN as well as 0 with the default.
    const days = Number(state.history?.days) || DEFAULT_WINDOW_DAYS
    // Needs both conditions: a report that lacks moves shows no notice while the network is up.
    const offlineNotice =
      report.lacksMoves && client.networkDown() && notice(t('history.offlineReport', { count: days }), 'off')
    const buttons = [
      ghost(t('prepaid.page.csvLots'), 'prepaid-csv', { id: 'lots', icon: 'download' }),
      ghost(t('prepaid.page.csvMoves'), 'prepaid-csv', { id: 'moves', icon: 'download' }),
    ]
    const expiringList = report.upcoming.length
      ? listGroup(report.upcoming.map((lot) => upcomingRow(lot, lots)))
      : emptyText(t('prepaid.page.noExpiry'))
    // Shares its action with the item rows, but passes no id.
    const add = client.can('catalog.write') && textButton(t('prepaid.item.new'), 'prepaid-item', { icon: 'plus' })
    const itemList = items.length ? listGroup(items.map(itemRow)) : emptyText(t('prepaid.page.noItems'))
    const options = {
      full: false,
      help: t('prepaid.page.last4Help'),
      attrs: { autocapitalize: 'characters', autocorrect: 'off' },
    }
    const code = textField('last4', t('prepaid.page.last4'), last4, TAIL_LENGTH, options)
    // The attribute marks the part that the input handler below refills. The field stays outside
    // it, so typing doesn't replace the field itself.
    const historyContent = html`${code}<div data-card-history>${cardHistory()}</div>`
    return html`<main class="main office headed prepaid">${shopChips(shopOptions(), 'prepaid-store', selectedShop())}${pageHeading('', '', buttons)}${offlineNotice}${outstanding(report)}<div class="columns even"><div class="stack">${panel(t('prepaid.page.expiring'), expiringList)}${panel(t('prepaid.page.items'), itemList, add)}</div>${panel(t('prepaid.page.history'), historyContent)}</div></main>`
  }

  function exportRows(file: 'lots' | 'moves'): Promise<void> {
    const { state } = client
    // Taken once, so that the file name, the query and the local table agree on the moment. This
    // `storeId` hides the outer one on purpose of scope: it is the checked shop, not the last one
    // tapped.
    const [at, storeId] = [client.now(), selectedShop()]
    const storeName = (id: string) => nameOfStore(state, id)
    return downloadAccountantFile(client, deps.document, {
      name: `prepaid-${file}-${dayOf(at)}`,
      query: { kind: 'prepaid-file', rows: file, storeId, at },
      // Passed as a function, so the local table costs nothing unless it is called for.
      createLocalTable: () => prepaidCsv(state, { storeId, at, moves: file === 'moves', storeName }),
    })
  }

  // The adjust rows use `prepaid-adjust`, which isn't in this table. For the export, any id other
  // than `moves` gives the file of lots.
  const actions: ActionTable = {
    'prepaid-store': ({ dataset }) => {
      storeId = dataset.id ?? ''
      client.render()
    },
    'prepaid-item': ({ dataset }) => itemSheet(dataset.id ?? ''),
    'prepaid-csv': ({ dataset }) => exportRows(dataset.id === 'moves' ? 'moves' : 'lots'),
  }
  return {
    pages: { prepaid: renderPrepaid },
    actions,
    input: [
      {
        in: 'page:prepaid',
        on: '[name="last4"]',
        // The text is stored first, because `cardHistory` reads `last4` and not the field, and
        // because the next full render fills the field from it.
        run({ value }) {
          last4 = value
          const container = deps.document.querySelector('[data-card-history]')
          if (container) fill(container, html`${cardHistory()}`)
        },
      },
    ],
  } satisfies Screen
}
