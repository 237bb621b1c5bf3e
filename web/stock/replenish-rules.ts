/*
 * Draws a line for each stock slot of a store, with a box for its lowest and its highest quantity,
 * and sends the changed pairs to `stock.rules.set`. Drawing uses a memo of filtered and sorted
 * rows, cut to 40, while saving goes through the unfiltered rows again, so quantities typed before
 * a search are saved too. Boxes are filled from `view.initialTyped` and saving reads `view.typed`;
 * both fall back to the stored rule.
 */
import { goodsText } from '../../shared/core/search-text.ts'
import { type ReorderRule, reorderRule } from '../../shared/stock/reorder-rules.ts'
import { type SlotName, storeSlots } from '../../shared/stock/replenish.ts'
import type { Client } from '../client/client.ts'
import { t } from '../i18n.ts'
import type { Markup } from '../ui/html.ts'
import { type Buttons, primary } from '../ui/kit.ts'
import type { Piece } from '../ui/live.ts'
import { createMemo } from '../ui/memo.ts'
import { empty, pageSearch } from '../ui/states.ts'
import {
  linesCard,
  quantityBox,
  quantityStepOf,
  restockLine,
  slotKey,
  slotLabel,
  type TypedById,
} from './replenish-lines.ts'
import type { ReplenishView } from './replenish-view.ts'

/** Tab for the minimum and maximum stock of each slot. */

const RULE_ROWS = 40
const BOUNDS = ['min', 'max'] as const
type Bound = (typeof BOUNDS)[number]

interface RuleRow {
  slot: SlotName
  rule: ReorderRule | null
}

export function createRulesTab(
  client: Pick<Client, 'state' | 'page' | 'command' | 'toast'>,
  view: ReplenishView,
  /** Called after a command, which has used the typed quantities. */
  resetPage: () => void,
) {
  const boxId = ({ slot }: RuleRow, bound: Bound) => `${bound}:${slotKey(slot)}`
  // A typed empty string wins over the stored rule, since `??` passes over only null and
  // undefined. That is how a bound can be removed. With a stored minimum of 6 and nothing typed,
  // the text is '6'; without a rule it is ''.
  const boundText = (typed: TypedById, row: RuleRow, bound: Bound) =>
    typed.get(boxId(row, bound)) ?? String(row.rule?.[bound] ?? '')

  const allRows = (): RuleRow[] =>
    storeSlots(client.state, view.storeId).map(({ item, variantId, names }) => ({
      slot: names,
      rule: reorderRule(item, view.storeId, variantId),
    }))

  const memo = createMemo<readonly RuleRow[]>()

  /** Cached, since drawing the page needs them several times. */
  function matchingRows(): readonly RuleRow[] {
    const query = goodsText(client.page.search)
    const { compare } = new Intl.Collator()
    // Rows with a rule come first: if only `b` has one, the difference is 1 - 0 = 1, which puts
    // `b` ahead. Names decide between equals.
    return memo([client.state, view.storeId, query], () =>
      allRows()
        .filter(({ slot }) => goodsText(slotLabel(slot)).includes(query))
        .sort((a, b) => Number(b.rule !== null) - Number(a.rule !== null) || compare(a.slot.name, b.slot.name)),
    )
  }

  function line(row: RuleRow): Markup {
    const title = slotLabel(row.slot)
    const box = (bound: Bound) => {
      const label = t(`rp.${bound}`)
      return quantityBox({
        id: boxId(row, bound),
        label,
        ariaLabel: `${title}: ${label}`,
        value: boundText(view.initialTyped, row, bound),
        step: quantityStepOf(client, row.slot.itemId),
      })
    }
    return restockLine({ title, boxes: BOUNDS.map(box) })
  }

  function content(): Piece {
    const rows = matchingRows()
    const visible = rows.slice(0, RULE_ROWS)
    const help = t('rp.rulesHelp', { shown: visible.length, total: rows.length })
    return [
      pageSearch(t('common.search')),
      visible.length > 0
        ? linesCard({ title: t('rp.tab.rules'), help, lines: visible.map(line) })
        : empty(t('rp.noTracked'), ''),
    ]
  }

  const heading = (): Buttons => matchingRows().length > 0 && primary(t('rp.rulesSave'), 'rp-rules-save')

  async function save(): Promise<void> {
    const rules = allRows().flatMap((row) => {
      // The text '0' isn't empty, so it becomes the number 0; only an empty box becomes null.
      const [min, max] = BOUNDS.map((bound) => boundText(view.typed, row, bound)).map((text) =>
        text ? Number(text) : null,
      )
      if (min === (row.rule?.min ?? null) && max === (row.rule?.max ?? null)) return []
      const { itemId, variantId } = row.slot
      // Without a maximum, a rule would never propose anything.
      if (min !== null && max === null) throw new Error(t('rp.err.noMax', { name: slotLabel(row.slot) }))
      // Both bounds are sent even if one of them changed. A cleared one is left out: 5 and 20 with
      // the minimum emptied sends `max: 20` alone.
      return [
        {
          itemId,
          ...(variantId !== null && { variantId }),
          ...(min !== null && { min }),
          ...(max !== null && { max }),
        },
      ]
    })
    if (!rules.length) throw new Error(t('rp.err.noChange'))
    await client.command('stock.rules.set', { storeId: view.storeId, rules })
    // If the command rejects, this isn't reached, so the typed quantities stay in the view.
    resetPage()
    client.toast(t('rp.rulesSaved', { count: rules.length }))
  }

  return { content, heading, actions: { 'rp-rules-save': save } }
}
