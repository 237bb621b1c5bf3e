/*
 * Draws the payments of a receipt with their proofs, and opens the sheets that correct them. The
 * buttons carry the receipt's id and the payment's position in data attributes; a click reads both
 * back and looks the receipt up again in the client's state. Corrections go out as commands, and
 * the section is then redrawn from that state, whether the command succeeded or failed. Changes
 * still in the outbox get a pending tag, which `afterSync` brings up to date.
 */
import { rowById } from '../../shared/core/row-index.ts'
import { findById } from '../../shared/core/validate.ts'
import { customerLock, receiptCustomerName, saleCustomerOf } from '../../shared/customers/sale-customer.ts'
import type { ReceiptRecord } from '../../shared/documents/source.ts'
import { type EffectiveProof, paymentProofsOf, provenPayments } from '../../shared/payments/proof-history.ts'
import { PROOF_LABEL_MAX, storeProofTags } from '../../shared/payments/proofs.ts'
import type { PaymentProofRow } from '../../shared/payments/rows.ts'
import { refundedSoFar } from '../../shared/receipts/refund-status.ts'
import type { SaleRow } from '../../shared/receipts/rows.ts'
import { settlementById } from '../../shared/value/ledger.ts'
import type { ActionTable, Client } from '../client/client.ts'
import { isKnownReceipt } from '../client/known-receipt.ts'
import { otherShopName } from '../client/other-shop.ts'
import { t } from '../i18n.ts'
import { openFormLayer } from '../shell/form-layer.ts'
import { field } from '../ui/fields.ts'
import { formText } from '../ui/forms.ts'
import { type Content, fill, html, type Markup } from '../ui/html.ts'
import { uiIcon } from '../ui/icons.ts'
import { ghost, listRow } from '../ui/kit.ts'
import { notice, searchBox, tag } from '../ui/states.ts'
import { proofTagChips, proofThumbsHTML, toggleTag } from './proof-markup.ts'

/** Shows and corrects the proofs and the customer of a receipt. */

interface ReceiptProofDeps {
  document: Document
  takePhoto(): Promise<string | null>
  /**
   * Called with an empty query for the first list of the sheet, then with the typed text on each
   * input event.
   */
  findCustomers(query: string): ReadonlyArray<{ id: string; name?: string; phone?: string; email?: string }>
  backToReceipt(saleId: string): unknown
}

type ProofClient = Pick<
  Client,
  'state' | 'envelope' | 'page' | 'money' | 'command' | 'can' | 'canView' | 'toast' | 'errorText' | 'mediaSrc' | 'uid'
>

/**
 * What a correction carries besides its action: `photos` to add, `photoRef` to remove, `label` and
 * `tags` together for an edit.
 */
type Change = Partial<Pick<PaymentProofRow, 'photos' | 'photoRef' | 'label' | 'tags'>>

type ProvenReceipt = Pick<SaleRow, 'id' | 'payments' | 'storeId'> & { type: string; archived?: true }

export function createReceiptProof(client: ProofClient, deps: ReceiptProofDeps) {
  const { document } = deps

  // Looks among the sales first, then among the settlements. The result is a copy whose payments
  // come from `provenPayments`, so the row in the state keeps its own.
  function provenReceipt(id: string | undefined): ProvenReceipt | undefined {
    const { state } = client
    const receipt = rowById(state.sales, id) ?? settlementById(state, id)
    return receipt && { ...receipt, payments: provenPayments(state, receipt) }
  }

  function isEditable(receipt: ProvenReceipt): boolean {
    const { id, type, archived } = receipt
    // These reasons block a change whatever the user's rights are: an archived receipt, one of
    // another shop, or one with a voided refund.
    if (archived || otherShopName(client, receipt) || refundedSoFar(client.state, id).some((refund) => refund.void))
      return false
    return client.can(type === 'SETTLEMENT' ? 'account.settle' : 'sale.complete')
  }

  // Without `payment`, a queued command of this type for any payment of the sale counts. Position
  // 0 is still compared, since only undefined skips that test. A client without an envelope has
  // nothing queued.
  const isQueued = (type: string, saleId: string, payment?: number) =>
    (client.envelope?.outbox ?? []).some(
      (command) =>
        command.type === type &&
        command.data.saleId === saleId &&
        (payment === undefined || command.data.payment === payment),
    )
  const pendingTag = (isWaiting: boolean): Content => isWaiting && tag(t('proof.pending'), 'orange')

  // `at` is the position in `receipt.payments` and also becomes `data-payment`, from which
  // `targetOf` finds the same proof. Payments and proofs must therefore keep the same order.
  function paymentRow(receipt: ProvenReceipt, proof: EffectiveProof, at: number, canEdit: boolean): Markup {
    const { methodId, name, amount } = receipt.payments[at] as SaleRow['payments'][number]
    const { photos, label, tags, missing } = proof
    const attrs = { 'data-sale': receipt.id, 'data-payment': at }
    // The name stored on the payment wins over the method's present name; the bare id is the last
    // resort.
    const title = name || findById(client.state.paymentMethods, methodId)?.name || methodId
    return html`<div class="proof-row wrap">${listRow({
      title,
      subtitle: [label, ...tags].filter(Boolean).join(' · '),
      trailing: html`<b class="amount">${client.money(amount)}</b>`,
    })}${missing && tag(t('proof.missing'), 'red')}${pendingTag(isQueued('sale.paymentProof', receipt.id, at))}
      ${proofThumbsHTML({ photos, src: client.mediaSrc, remove: canEdit && 'proof-remove', attrs })}${
        canEdit &&
        html`${ghost(t('proof.photoAdd'), 'proof-add', { attrs, small: true, icon: 'camera' })}${ghost(t('proof.edit'), 'proof-edit', { attrs, small: true })}`
      }</div>`
  }

  function customerRow(sale: ProvenReceipt, canEdit: boolean): Markup {
    const attrs = { 'data-sale': sale.id }
    return html`<div class="proof-row wrap">${listRow({
      title: t('proof.customer'),
      subtitle: receiptCustomerName(client.state, sale) || t('proof.walkIn'),
      trailing: pendingTag(isQueued('sale.setCustomer', sale.id)),
    })}${canEdit && ghost(t('proof.changeCustomer'), 'proof-customer', { attrs, small: true })}</div>`
  }

  /** Collapsed unless a proof is missing. */
  function proofsMarkup(receipt: ProvenReceipt, open = false): Markup {
    // Decided once for the whole receipt, so its payments and its customer row offer their buttons
    // together or not at all.
    const canEdit = isEditable(receipt)
    const proofs = paymentProofsOf(client.state, receipt)
    const rows = proofs.map((proof, at) => paymentRow(receipt, proof, at, canEdit))
    const isMissing = proofs.some(({ missing }) => missing)
    // A settlement gets no customer row, since only a sale's customer can be changed here.
    return html`<details class="fold" ${(open || isMissing) && html`open`}><summary>${t('proof.title')}${uiIcon('expand')}</summary>${rows}${receipt.type === 'SALE' && customerRow(receipt, canEdit)}</details>`
  }

  // Returns false, and so no section, for a receipt without payments, of another type, or not
  // known to this device. The attributes on the wrapper are how `redraw` and `afterSync` find it
  // later.
  function section({ id }: Pick<ReceiptRecord, 'id'>): Content {
    const receipt = provenReceipt(id)
    if (
      !receipt?.payments?.length ||
      !['SALE', 'SETTLEMENT'].includes(receipt.type) ||
      !isKnownReceipt(client.state, id)
    )
      return false
    return html`<div data-proof-section data-sale="${id}">${proofsMarkup(receipt)}</div>`
  }

  function redraw(id: string): void {
    const place = document.querySelector(`[data-proof-section][data-sale="${id}"]`)
    const receipt = provenReceipt(id)
    // Read before `fill` replaces the fold, or a section the user had opened would close after
    // each change.
    const isOpen = place?.querySelector('details')?.open
    // Does nothing if the user has left the receipt meanwhile, since its section is then gone from
    // the document.
    if (place && receipt) fill(place, proofsMarkup(receipt, isOpen))
  }

  // ---------- changes ----------

  async function saveChange(
    { saleId, payment }: ProofTarget,
    action: PaymentProofRow['action'],
    change: Change,
  ): Promise<void> {
    // A failure skips the toast and still reaches the caller, after the section has been redrawn.
    try {
      await client.command('sale.paymentProof', { id: client.uid(), saleId, payment, action, ...change })
      client.toast(t('proof.saved'))
    } finally {
      redraw(saleId)
    }
  }

  // A payment as it was when its button was pressed. Sheets hold on to it while they are open.
  interface ProofTarget {
    saleId: string
    payment: number
    proof: EffectiveProof
    storeId: string
  }

  function targetOf({ dataset }: HTMLElement): ProofTarget | null {
    const [receipt, at] = [provenReceipt(dataset.sale), Number(dataset.payment)]
    // A button without `data-payment` gives NaN as the position, which finds no proof, so the
    // result is null, as it is for an unknown receipt.
    const proof = paymentProofsOf(client.state, receipt)[at]
    return receipt && proof ? { saleId: receipt.id, payment: at, proof, storeId: receipt.storeId } : null
  }

  async function addPhoto(button: HTMLElement): Promise<void> {
    const target = targetOf(button)
    // Without a target the camera isn't opened. A null photo ends the action without a command.
    const photo = target && (await deps.takePhoto())
    if (photo) await saveChange(target, 'add', { photos: [photo] })
  }

  function askRemovePhoto(button: HTMLElement): void {
    const target = targetOf(button)
    const at = Number(button.dataset.at)
    // The reference is taken before the sheet opens, so confirming removes this photo even if the
    // positions have shifted by then.
    const photoRef = target?.proof.refs[at]
    if (!target || !photoRef) return
    openFormLayer(document, {
      id: 'proof-sheet',
      title: t('proof.remove', { n: at + 1 }),
      errorText: client.errorText,
      body: notice(t('proof.removeConfirm')),
      submit: t('proof.removeAction'),
      danger: true,
      send: () => saveChange(target, 'remove', { photoRef }),
    })
  }

  function openEditor(button: HTMLElement): void {
    const target = targetOf(button)
    if (!target) return
    const { proof } = target
    const known = storeProofTags(client.state, target.storeId)
    // Tags that the shop no longer offers have no chip, so they are left out here. With `a` and
    // `x` on the proof and `a` and `b` on offer, only `a` starts as chosen.
    let chosen = proof.tags.filter((name) => known.includes(name))
    // Reads `chosen` at the time of the call, so calling it again after a toggle draws the new
    // choice.
    const chips = () => proofTagChips(known, chosen, 'proof-pick-tag')
    const layer = openFormLayer(document, {
      id: 'proof-sheet',
      title: t('proof.editTitle'),
      errorText: client.errorText,
      body: html`${field('label', t('proof.label'), proof.label ?? '', 'text', {
        help: t('proof.labelHint'),
        autocomplete: 'off',
        attrs: { maxlength: PROOF_LABEL_MAX },
      })}<div data-tags>${chips()}</div>`,
      submit: t('common.save'),
      async send(form) {
        const label = formText(form, 'label')
        // Takes the order of the shop's list, so the order of the clicks doesn't count as a
        // change.
        const tags = known.filter((name) => chosen.includes(name))
        // An absent label equals an empty field, so saving an untouched payment that has no label
        // or tags sends nothing.
        const isSame = label === (proof.label ?? '') && tags.join('\n') === proof.tags.join('\n')
        if (!isSame) await saveChange(target, 'label', { label, tags })
      },
    })
    layer.root.addEventListener('click', (event) => {
      // `closest` also catches a click on something inside a chip. Clicks elsewhere in the sheet
      // give no name and are ignored.
      const name = (event.target as Element).closest<HTMLElement>('[data-proof-tag]')?.dataset.proofTag
      const place = layer.root.querySelector('[data-tags]')
      if (!name || !place) return
      chosen = toggleTag(chosen, name)
      // Refills the chips alone, so a label being typed stays in its field.
      fill(place, chips())
    })
  }

  /** Opens the list of customers, or tells why the customer of this sale can't be changed. */
  function changeCustomer({ dataset }: HTMLElement): void {
    // Searches the sales only, so the id of a settlement opens nothing.
    const sale = rowById(client.state.sales, dataset.sale ?? '') as SaleRow | undefined
    if (!sale) return
    const sheet = { id: 'proof-sheet', title: t('proof.customerTitle'), errorText: client.errorText }
    // A locked sale gets a sheet with the reason and nothing to submit.
    if (customerLock(client.state, sale)) {
      const why = html`<b>${t('error.SALE_CUSTOMER_LOCKED')}</b><br>${t('proof.customerLockedWhy')}`
      openFormLayer(document, { ...sheet, body: notice(why, 'warn') })
      return
    }
    // Taken once when the sheet opens: it places the tick and decides below whether the pick is a
    // change.
    const { customerId } = saleCustomerOf(client.state, sale)
    // The empty id stands for a walk-in, so that row gets the tick when the sale has no customer.
    const choice = (id: string, name: string, about = '') =>
      listRow({
        title: name,
        subtitle: about,
        attrs: { 'data-customer': id },
        action: 'proof-pick',
        trailing: id === (customerId ?? '') && '✓',
      })
    const list = (query: string) =>
      html`${choice('', t('proof.walkIn'))}${deps
        .findCustomers(query)
        .map(({ id, name, phone, email }) => choice(id, name || id, phone || email))}`
    // Null means that nothing was picked yet, while an empty string is the walk-in row. Both must
    // stay apart, or a customer could not be taken off a sale.
    let picked: string | null = null
    const layer = openFormLayer(document, {
      ...sheet,
      body: html`${searchBox('', t('proof.customerSearch'), 'proof-customer-search')}<div class="list-group" data-customers>${list('')}</div>`,
      async send() {
        // Picking the ticked row sends nothing. For a walk-in sale, a picked '' equals `customerId
        // ?? ''`; for a sale of `sari` it differs, and goes out as null.
        if (picked === null || picked === (customerId ?? '')) return
        try {
          await client.command('sale.setCustomer', { id: client.uid(), saleId: sale.id, customerId: picked || null })
          client.toast(t('proof.customerDone'))
          // The paper also names the customer.
          deps.backToReceipt(sale.id)
        } finally {
          redraw(sale.id)
        }
      },
    })
    layer.root.addEventListener('input', ({ target }) => {
      const place = layer.root.querySelector('[data-customers]')
      // Replaces the rows but not the search box, which keeps its text and focus.
      if (place) fill(place, list((target as HTMLInputElement).value))
    })
    layer.root.addEventListener('click', ({ target }) => {
      const row = (target as Element).closest<HTMLElement>('[data-customer]')
      if (!row) return
      picked = row.dataset.customer ?? ''
      // A click on a row is the whole choice. `picked` must be set before this, since
      // `requestSubmit` fires the form's submit event, and `send` reads it.
      layer.root.querySelector('form')?.requestSubmit()
    })
  }

  function showPhoto(photo: string, n: number): void {
    openFormLayer(document, {
      id: 'proof-viewer',
      title: t('proof.photoAlt', { n }),
      errorText: client.errorText,
      body: html`<img class="proof-large" src="${photo}" alt="${t('proof.photoAlt', { n })}">`,
    })
  }

  const actions: ActionTable = {
    'proof-add': addPhoto,
    'proof-remove': askRemovePhoto,
    'proof-edit': openEditor,
    'proof-customer': changeCustomer,
    // Handled by their own sheets.
    'proof-pick-tag': () => undefined,
    'proof-pick': () => undefined,
  }
  /** Queued changes may have been sent. */
  function afterSync(): void {
    const open = document.querySelector<HTMLElement>('[data-proof-section]')
    if (open?.dataset.sale) redraw(open.dataset.sale)
  }

  return { section, showPhoto, afterSync, actions }
}
