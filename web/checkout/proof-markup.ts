/*
 * Builds the markup in which proofs of payment are entered, shown and changed. Nothing here reacts
 * to a click: each button names its action or its tag in a data attribute, and further attributes
 * say which photo or payment is meant. The row for the till starts out empty and hidden, while the
 * section for a sale is filled from its rows and reuses the same thumbnails and chip buttons. Code
 * that handles these elements depends on the attribute names, so they have to change together.
 */
import type { Client } from '../app/client.ts'
import { field, fieldGroup } from '../ui/fields.ts'
import { type Attributes, attributes, type Content, classes, html, type Markup } from '../ui/html.ts'
import { uiIcon } from '../ui/icons.ts'
import { listRow } from '../ui/kit.ts'
import { tag } from '../ui/states.ts'

/** Photos, a label and tags that prove a payment, at the till and on a paid sale's receipt. */

type Texts = Pick<Client, 't'>

const act = (label: Content, action: string, attrs: Attributes = {}): Markup =>
  html`<button type="button" class="chip" data-proof-act="${action}" ${attributes(attrs)}>${label}</button>`

/**
 * Whoever calls decides what the buttons refer to: `attrs` is put on the view and the remove
 * button of every photo, for example to name the payment.
 */
export interface ProofThumbs extends Texts {
  photos: readonly string[]
  /** Where a photo, a data address or a media reference, is read from. */
  src(photo: string): string
  /** The action that takes a photo away, where it may be. */
  remove?: string | undefined
  attrs?: Attributes | undefined
}

export function proofThumbsHTML({ t, photos, src, remove, attrs }: ProofThumbs): Markup {
  // The visible face may be a bare picture or icon, so the spoken name comes from `label`.
  const button = (action: string, index: number, label: string, kind: string, face: Markup) =>
    html`<button type="button" class="${kind}" data-proof-act="${action}" data-index="${index}" aria-label="${label}" ${attributes(attrs)}>${face}</button>`
  const thumbs = photos.map((photo, index) => {
    // People count from 1 and the data from 0: the first photo has data-index 0 but is read out as
    // number 1.
    const n = index + 1
    const picture = html`<img src="${src(photo)}" alt="${t('proof.photoAlt', { n })}">`
    return html`<span class="proof-thumb">${button('view', index, t('proof.view', { n }), 'proof-photo', picture)}${
      remove && button(remove, index, t('proof.remove', { n }), 'icon-button', uiIcon('close'))
    }</span>`
  })
  return html`${thumbs}`
}

/**
 * Tags are compared by their exact name, which is also the button's text and its data value. The
 * pressed state is written as the word "true" or "false", since a toggle button that is off still
 * has to say so.
 */
export const proofTagChips = ({ tags, chosen }: { tags: readonly string[]; chosen: readonly string[] }): Markup =>
  html`${tags.map((name) => {
    const on = chosen.includes(name)
    return html`<button type="button" class="${classes('chip', on && 'active')}" data-proof-tag="${name}" aria-pressed="${String(on)}">${name}</button>`
  })}`

/** Hidden until the method of the row is known to take a proof. */
export function proofRowHTML({ t, seq, tags }: Texts & { seq: number; tags: readonly string[] }): Markup {
  // The number in the field's name keeps the labels of several payment rows apart: row 3 gets
  // `proofLabel3`.
  const label = field(`proofLabel${seq}`, t('proof.label'), '', 'text', {
    full: true,
    autocomplete: 'off',
    help: t('proof.labelHint'),
    attrs: { maxlength: 120, 'data-proof-label': true },
  })
  return html`<div class="pay-proof full" data-pay-proof hidden>
    ${act(html`${uiIcon('camera')}${t('proof.photo')}`, 'row-photo')}<span class="tag orange" data-proof-need hidden>${t('proof.required')}</span>
    <div class="proof-thumbs" data-proof-thumbs></div>${label}${
      tags.length > 0 &&
      html`<div class="chips" role="group" aria-label="${t('proof.tags')}" data-proof-tags>${proofTagChips({ tags, chosen: [] })}</div>`
    }</div>`
}

/**
 * What the section shows of one payment. Label, tags and both flags may be absent, and then leave
 * out their piece of the row.
 */
export interface ProofRow {
  /** Its place among the payments of the sale. */
  index: number
  name: string
  amount: number
  label?: string | null | undefined
  tags?: readonly string[] | undefined
  photos: readonly string[]
  missing?: boolean | undefined
  pending?: boolean | undefined
}

export interface ProofSection extends Pick<Client, 't' | 'money'> {
  src(photo: string): string
  rows: readonly ProofRow[]
  canEdit: boolean
  customer?: { name?: string | null; pending?: boolean; canChange?: boolean } | null | undefined
}

/**
 * Puts one block per payment and, if a customer is given, a last block for them into a titled
 * group. `canEdit` governs the buttons of the payments only; the customer's button depends on
 * `canChange`, so one can be offered without the other.
 */
export function proofSectionHTML({ t, money, src, rows, canEdit, customer }: ProofSection): Markup {
  const pending = html`<span data-proof-pending>${tag(t('proof.pending'), 'orange')}</span>`
  const block = (row: ProofRow) => {
    // Taken from the row itself and not from its position in `rows`, so the buttons still point at
    // the right payment if the list holds only some of them.
    const payment = { 'data-payment': row.index }
    // Without an action name the thumbnails get no remove button, but can still be viewed.
    const remove = canEdit ? 'remove' : undefined
    return html`<div class="proof-row" data-proof-row="${row.index}">${listRow({
      title: row.name,
      subtitle: [row.label, ...(row.tags ?? [])].filter(Boolean).join(' · '),
      trailing: html`<b class="amount">${money(row.amount)}</b>`,
    })}${row.missing && html`<span data-proof-missing>${tag(t('proof.missing'), 'red')}</span>`}${row.pending && pending}
      <div class="proof-thumbs">${proofThumbsHTML({ t, photos: row.photos, src, remove, attrs: payment })}</div>${
        canEdit &&
        html`<div class="chips">${act(t('proof.photoAdd'), 'add', payment)}${act(t('proof.edit'), 'edit', payment)}</div>`
      }</div>`
  }
  // A null or missing customer leaves the block out, whereas a customer with an empty name is
  // shown as a walk-in.
  const who =
    customer &&
    html`<div class="proof-row" data-proof-customer>${listRow({
      title: t('proof.customer'),
      subtitle: customer.name || t('proof.walkIn'),
      trailing: customer.pending && pending,
    })}${customer.canChange && html`<div class="chips">${act(t('proof.changeCustomer'), 'customer')}</div>`}</div>`
  return fieldGroup(t('proof.title'), html`${rows.map(block)}${who}`, { attrs: { 'data-proof-section': true } })
}
