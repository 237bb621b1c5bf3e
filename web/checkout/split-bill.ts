/*
 * Runs the sheet that splits a bill into equal parts or by items. `openSplit` stores the session,
 * its owed lines, a new draft and the layer in `open`, which the other functions share; while it
 * is null they do nothing. Choices in the sheet change only the draft, through `updateDraft`,
 * which then redraws. Payments are created in `applySplit` alone, which closes the sheet and then
 * calls `changed`. Leaving by the back button therefore drops the draft and adds no payment.
 */
import { SPLIT_MAX, SPLIT_MIN, splitEqual } from '../../shared/sale/payment-rules.ts'
import type { SaleLine } from '../../shared/sale/rows.ts'
import type { ActionTable, Client } from '../client/client.ts'
import type { FieldListener, Screen } from '../client/screen.ts'
import { formatNumber, t } from '../i18n.ts'
import { BACK_BUTTON, type Layer, openLayer } from '../shell/layer.ts'
import { dishTitle, lineDetails } from '../tickets/ticket-words.ts'
import { field } from '../ui/fields.ts'
import { html, type Markup } from '../ui/html.ts'
import { uiIcon } from '../ui/icons.ts'
import { appBar, listRow, primary, segmented, summaryRow, textButton } from '../ui/kit.ts'
import { live } from '../ui/live.ts'
import { createPageDrawer } from '../ui/page-drawer.ts'
import { notice } from '../ui/states.ts'
import { stepRow } from '../ui/step-row.ts'
import type { PaySession } from './pay-session.ts'
import {
  addPart,
  clampCount,
  draftAmount,
  draftShares,
  newDraft,
  owedLines,
  type SplitDraft,
  type SplitMode,
  splitEvenly,
  stepLine,
  unassigned,
  unpaidQuantities,
} from './split-draft.ts'

/** The sheet to split a bill. It covers the payment sheet, and only creates payments there. */

interface OpenSplit {
  session: PaySession
  /**
   * Read once when the sheet opens. What is still unpaid of these lines is counted again at each
   * draw.
   */
  lines: readonly SaleLine[]
  /**
   * Changed in place by the actions, and dropped when the sheet closes, so the next opening starts
   * with a new one.
   */
  draft: SplitDraft
  layer: Layer
  /**
   * Called after payments were created, but not when the sheet is left without applying.
   */
  changed(): void
}

export function createSplitBill({ money }: Pick<Client, 'money'>, { document }: { document: Document }) {
  let open: OpenSplit | null = null
  // The root is looked up through a function because each opening creates a new layer. The cast
  // relies on `open` being set during a draw, which `renderSplit` checks first.
  const draw = createPageDrawer(() => (open as OpenSplit).layer.root)

  function equalParts(session: PaySession, { n }: SplitDraft): Markup[] {
    // Divides what is unassigned, not the total: if 90 of 120 is unassigned, three people share
    // 90.
    const base = unassigned(session)
    const parts = splitEqual(base, n).map(
      (amount, index) =>
        html`<li><span>${t('split.part', { n: index + 1 })}</span><b class="amount">${money(amount)}</b></li>`,
    )
    const people = stepRow({
      id: 'people',
      title: t('split.people'),
      subtitle: t('split.base', { amount: money(base) }),
      action: 'split-count',
      value: n,
      min: SPLIT_MIN,
      max: SPLIT_MAX,
    })
    return [
      html`<div class="people-row">${people}</div>`,
      html`<ol class="parts">${parts}</ol>`,
      html`<p class="muted">${t('split.lastAbsorbs')}</p>`,
    ]
  }

  function itemPartForm(session: PaySession, lines: readonly SaleLine[], draft: SplitDraft): (Markup | false)[] {
    const unpaid = unpaidQuantities(session, lines)
    const payer = field('splitPayer', t('split.payer'), draft.label, 'text', {
      full: true,
      autocomplete: 'off',
      attrs: { maxlength: 40 },
    })
    const rows = lines.map((line) => {
      const { id, quantity, total } = line
      const name = dishTitle(line.name, lineDetails(line))
      const quantityLeft = unpaid.get(id) ?? 0
      // A line with nothing left, or one that is missing from the map, is shown as paid and gets
      // no stepper, so it can't be picked again.
      if (!quantityLeft) {
        return listRow({
          title: name,
          subtitle: t('split.allPaid'),
          trailing: uiIcon('check'),
          className: 'step-row is-done',
        })
      }
      const subtitle = html`${t('split.left', { count: formatNumber(quantityLeft), total: formatNumber(quantity) })} · <span class="amount">${money(total)}</span>`
      return stepRow({
        id: `${id}`,
        title: name,
        subtitle,
        action: 'split-step',
        value: draft.shares.get(id) ?? 0,
        max: quantityLeft,
      })
    })
    // If all lines are paid, a notice replaces the list and the `split-all` button, which would
    // have nothing to take.
    const hasUnpaid = [...unpaid.values()].some((quantityLeft) => quantityLeft > 0)
    if (!hasUnpaid) return [payer, notice(t('split.nothingLeft'))]
    return [
      payer,
      live('div', { class: 'list-group' }, rows),
      textButton(t('split.takeAll'), 'split-all'),
      html`<p class="muted">${t('split.chargesNote')}</p>`,
    ]
  }

  /** @public */
  function renderSplit(): void {
    if (!open) return
    const { session, lines, draft } = open
    const { mode, error } = draft
    const modes = segmented({
      label: t('split.mode'),
      action: 'split-mode',
      value: mode,
      options: [
        { id: 'equal', label: t('split.equal') },
        { id: 'items', label: t('split.byItem') },
      ],
    })
    const items = mode === 'items'
    const amount = money(draftAmount(session, lines, draft))
    const apply = items ? t('split.addPart', { amount }) : t('split.createEqual', { count: draft.n })
    const head = appBar({
      title: t('split.title'),
      subtitle: `${money(session.total)} · ${t('split.unassigned', { amount: money(unassigned(session)) })}`,
      leading: { action: 'split-back', label: t('split.back'), attrs: BACK_BUTTON },
    })
    const dialog = { class: 'modal is-page', role: 'dialog', 'aria-modal': 'true', 'aria-label': t('split.title') }
    const body = items ? itemPartForm(session, lines, draft) : equalParts(session, draft)
    // The message stays through redraws until the next change of the draft clears it. Typing a
    // payer's name doesn't clear it.
    const alert = error && html`<p class="modal-error" role="alert">${error}</p>`
    const foot = html`<footer class="modal-footer">${items && summaryRow(t('split.partAmount'), amount, 'total')}${primary(apply, 'split-apply')}</footer>`
    draw(mode, live('section', dialog, head, live('div', { class: 'modal-body' }, modes, body, alert), foot))
  }

  function openSplit(session: PaySession, changed: () => void): void {
    const layer = openLayer(document, html`<div id="split-sheet" class="modal-backdrop is-page split-sheet"></div>`)
    // `open` has to be set before the first draw, since `renderSplit` returns at once without it.
    open = { session, lines: owedLines(session), draft: newDraft(session), layer, changed }
    renderSplit()
    // The layer is empty until it was drawn, so the focus can move to the active mode only now. It
    // brings keyboard users into the sheet that covers the payment sheet.
    layer.root.querySelector<HTMLElement>('.segment.active')?.focus()
  }

  /** @public */
  function closeSplit(): void {
    // A second call does nothing, because `open` is already null.
    open?.layer.close()
    open = null
  }

  /** @public */
  function applySplit(): void {
    if (!open) return
    const { session, lines, draft, changed } = open
    const isEven = draft.mode === 'equal'
    // Equal parts need an unassigned amount, and a part by items needs at least one picked line.
    // Otherwise the sheet stays open with a message, and the session gets no payment.
    if (isEven ? !unassigned(session) : !draftShares(draft).length) {
      draft.error = t(isEven ? 'split.nothingLeft' : 'split.pickLine')
      renderSplit()
      return
    }
    if (isEven) splitEvenly(session, draft.n)
    else addPart(session, lines, draft)
    // The sheet closes first, so `changed` runs with no split open. The callback was taken out of
    // `open` before, since closing sets that to null.
    closeSplit()
    changed()
  }

  /** Changes the draft, and clears the last error. */
  const updateDraft = (step: (draft: SplitDraft, split: OpenSplit) => void) => {
    if (!open) return
    open.draft.error = ''
    step(open.draft, open)
    renderSplit()
  }

  const actions: ActionTable = {
    'split-back': closeSplit,
    'split-apply': applySplit,
    'split-mode': ({ dataset }) =>
      updateDraft((draft) => {
        // Only the mode changes. Picked lines, the payer and the number of people stay in the
        // draft, so they are still there after switching back.
        draft.mode = dataset.id as SplitMode
      }),
    'split-count': ({ dataset }) =>
      updateDraft((draft) => {
        // Data attributes are strings, so the step is converted first: 2 + "1" would give "21"
        // instead of 3. `clampCount` is applied to the sum, not to the step.
        draft.n = clampCount(draft.n + Number(dataset.step))
      }),
    'split-step': ({ dataset }) =>
      updateDraft((draft, { session, lines }) => {
        // The id is compared as text, since the data attribute holds a string. If no line matches,
        // the draft stays as it was.
        const line = lines.find((row) => `${row.id}` === dataset.id)
        // The unpaid quantity is counted again for each step and passed along with it, so the step
        // doesn't depend on a number from an earlier draw.
        if (line) stepLine(draft, line, unpaidQuantities(session, lines).get(line.id) ?? 0, Number(dataset.step))
      }),
    'split-all': () =>
      updateDraft((draft, { session, lines }) => {
        // Replaces earlier picks instead of adding to them: with 1 picked of 2 unpaid, the share
        // becomes 2. The draft gets its own copy of the map, so later steps change only the draft.
        draft.shares = new Map(unpaidQuantities(session, lines))
      }),
  }
  const input: readonly FieldListener[] = [
    {
      in: 'anywhere',
      on: '#split-sheet [name="splitPayer"]',
      // Stores the name without a redraw, since the field already shows it. The next redraw takes
      // the name from the draft, and without this it would be lost.
      run(payer) {
        if (open) open.draft.label = payer.value
      },
    },
  ]
  return { openSplit, closeSplit, applySplit, renderSplit, actions, input } satisfies Screen & Record<string, unknown>
}
