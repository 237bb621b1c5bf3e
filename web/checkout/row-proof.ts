import { PROOF_TAGS_MAX, proofRequiredOf } from '../../shared/payments/proofs.ts'
import { PROOF_ROW_PHOTOS } from '../../shared/sale/payment-rules.ts'
import type { PaymentProof } from '../../shared/sale/rows.ts'
import type { Client } from '../app/client.ts'
import { html, type Markup } from '../ui/html.ts'
import { ghost, iconButton } from '../ui/kit.ts'
import { tag } from '../ui/states.ts'
import { type PayRow, type PaySession, rowMethod } from './pay-session.ts'

/** The photo that a method asks for before its sale is made, and the shop's own tags for it. */

const asksProof = (session: PaySession, row: PayRow): boolean => proofRequiredOf(rowMethod(session, row))

/** Drawn from the row: nothing is lost when the sheet is painted again. */
export function rowProofPart(session: PaySession, row: PayRow, { t }: Pick<Client, 't'>): Markup {
  if (!asksProof(session, row)) return html``
  const { id, photos, tags } = row
  const thumbs = photos.map((photo, index) => {
    const n = index + 1
    const remove = iconButton('close', t('proof.remove', { n }), 'pay-proof-remove', {
      id,
      attrs: { 'data-at': index },
    })
    return html`<span class="proof-thumb"><img src="${photo}" alt="${t('proof.photoAlt', { n })}">${remove}</span>`
  })
  const chips = session.proofTags.map((name) =>
    ghost(name, 'pay-proof-tag', {
      id,
      className: tags.includes(name) ? 'chip active' : 'chip',
      attrs: { 'data-proof-tag': name, 'aria-pressed': String(tags.includes(name)) },
    }),
  )
  const more = photos.length < PROOF_ROW_PHOTOS && ghost(t('proof.photo'), 'pay-proof-photo', { id, icon: 'camera' })
  return html`<div class="pay-proof">${more}${!photos.length && tag(t('proof.required'), 'orange')}${thumbs}${chips}</div>`
}

/** The first payment whose photo is still missing. */
export const proofGap = (session: PaySession): PayRow | undefined =>
  session.rows.find((row) => row.amount > 0 && !row.photos.length && asksProof(session, row))

export function rowProof(session: PaySession, row: PayRow): PaymentProof | null {
  const { photos, tags } = row
  return asksProof(session, row) && (photos.length || tags.length) ? { photos, label: null, tags } : null
}

/** A payment with more tags would be refused as a whole. */
export function toggleTag({ tags }: PayRow, name: string): string[] {
  return tags.includes(name) ? tags.filter((tag) => tag !== name) : [...tags, name].slice(0, PROOF_TAGS_MAX)
}
