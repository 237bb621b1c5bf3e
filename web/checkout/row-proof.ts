/*
 * Adds photos and tags to payment rows whose method requires a proof. The state is the note that
 * `proofOf` gives for a row: the actions change it and repaint the sheet, `part` draws it,
 * `missing` reports a row that still lacks a photo, and `sends` turns it into payment data. Rows
 * whose method asks for no proof show nothing, block nothing and send nothing.
 */
import { PROOF_TAGS_MAX, proofRequiredOf, storeProofTags } from '../../shared/payments/proofs.ts'
import { PROOF_ROW_PHOTOS } from '../../shared/sale/payment-rules.ts'
import type { Client } from '../app/client.ts'
import type { Screen } from '../app/screen.ts'
import { html } from '../ui/html.ts'
import { ghost, iconButton } from '../ui/kit.ts'
import { tag } from '../ui/states.ts'
import { noteOf, type OpenSheet, type PayExtra, type PayRow, type PaySession, rowMethod } from './pay-session.ts'

/** The photo that a method asks for before its sale is made, and the shop's own tags for it. */

const proofOf = noteOf('proof', () => ({ photos: [] as string[], tags: [] as string[] }))
const asksProof = (session: PaySession, row: PayRow): boolean => proofRequiredOf(rowMethod(session, row))

/** A payment with more tags would be refused as a whole. */
const toggled = (tags: readonly string[], name: string): string[] =>
  tags.includes(name) ? tags.filter((tag) => tag !== name) : [...tags, name].slice(0, PROOF_TAGS_MAX)

export function createRowProof(
  client: Pick<Client, 'state' | 'page' | 't'>,
  sheet: OpenSheet,
  takePhoto: () => Promise<string | null>,
): PayExtra & Screen {
  const { t, page } = client
  return {
    name: 'proof',
    part(row, session) {
      if (!asksProof(session, row)) return html``
      const { id } = row
      const { photos, tags } = proofOf(row)
      const thumbs = photos.map((photo, index) => {
        const n = index + 1
        const remove = iconButton('close', t('proof.remove', { n }), 'pay-proof-remove', {
          id,
          attrs: { 'data-at': index },
        })
        return html`<span class="proof-thumb"><img src="${photo}" alt="${t('proof.photoAlt', { n })}">${remove}</span>`
      })
      const chips = storeProofTags(client.state, page.activeStore).map((name) =>
        ghost(name, 'pay-proof-tag', {
          id,
          className: tags.includes(name) ? 'chip active' : 'chip',
          attrs: { 'data-proof-tag': name, 'aria-pressed': String(tags.includes(name)) },
        }),
      )
      // The camera button disappears once the row holds `PROOF_ROW_PHOTOS` photos.
      const more =
        photos.length < PROOF_ROW_PHOTOS && ghost(t('proof.photo'), 'pay-proof-photo', { id, icon: 'camera' })
      return html`<div class="pay-proof">${more}${!photos.length && tag(t('proof.required'), 'orange')}${thumbs}${chips}</div>`
    },
    missing(row, session) {
      // A row without an amount needs no photo yet. Tags don't replace the photo: a row that has
      // only tags is still reported.
      if (!(row.amount > 0) || proofOf(row).photos.length || !asksProof(session, row)) return null
      return t('proof.requiredBlock', { method: rowMethod(session, row)?.name ?? row.methodId })
    },
    sends(row, session) {
      const { photos, tags } = proofOf(row)
      // Returns an empty object rather than an empty proof, so the payment gets no `proof` key if
      // there is nothing to send.
      return asksProof(session, row) && (photos.length || tags.length) ? { proof: { photos, label: null, tags } } : {}
    },
    actions: {
      'pay-proof-photo': async ({ dataset }) => {
        const row = sheet.row(dataset.id)
        // The camera opens only if the row still exists. A null photo means that none was taken.
        const photo = row && (await takePhoto())
        // The sheet may have closed while the camera was open.
        if (!photo || !sheet.session()?.rows.includes(row)) return
        const proof = proofOf(row)
        // The same photo is kept once. The list is replaced rather than changed in place.
        if (!proof.photos.includes(photo)) proof.photos = [...proof.photos, photo]
        sheet.paint()
      },
      'pay-proof-remove': ({ dataset }) => {
        const row = sheet.row(dataset.id)
        if (!row) return
        const proof = proofOf(row)
        // `data-at` is the index from the last painting. Removing photo 0 of three moves the
        // others to 0 and 1, so the sheet must be painted again before the next removal.
        proof.photos = proof.photos.filter((_, index) => index !== Number(dataset.at))
        sheet.paint()
      },
      'pay-proof-tag': ({ dataset }) => {
        const row = sheet.row(dataset.id)
        if (!row) return
        const proof = proofOf(row)
        // With `PROOF_TAGS_MAX` tags already chosen, another one is cut off again and the choice
        // stays as it was.
        proof.tags = toggled(proof.tags, dataset.proofTag ?? '')
        sheet.paint()
      },
    },
  }
}
