import { PROOF_TAGS_MAX } from '../../shared/payments/proofs.ts'
import { t } from '../i18n.ts'
import { type Attributes, attributes, classes, html, type Markup } from '../ui/html.ts'
import { uiIcon } from '../ui/icons.ts'

/** Photos and tags that prove a payment, at the till and under its receipt. */

interface ProofThumbs {
  photos: readonly string[]
  /** Where a photo, as it is or kept by the server, is read from. */
  src(photo: string): string
  /** The action that takes a photo away, where it may be. */
  remove?: string | false
  /** Whose photos these are. */
  attrs: Attributes
}

export function proofThumbsHTML({ photos, src, remove, attrs }: ProofThumbs): Markup {
  const thumbs = photos.map((photo, at) => {
    const n = at + 1
    const own = attributes({ ...attrs, 'data-at': at })
    return html`<span class="proof-thumb"><button type="button" class="proof-photo" data-action="proof-view" ${own} aria-label="${t('proof.view', { n })}"><img src="${src(photo)}" alt="${t('proof.photoAlt', { n })}"></button>${
      remove &&
      html`<button type="button" class="icon-button" ${attributes({ 'data-action': remove })} ${own} aria-label="${t('proof.remove', { n })}">${uiIcon('close')}</button>`
    }</span>`
  })
  return html`${thumbs}`
}

/** A payment with more tags would be refused as a whole. */
export const toggled = (tags: readonly string[], name: string): string[] =>
  tags.includes(name) ? tags.filter((tag) => tag !== name) : [...tags, name].slice(0, PROOF_TAGS_MAX)

export function proofTagChips(
  tags: readonly string[],
  chosen: readonly string[],
  action: string,
  attrs: Attributes = {},
): Markup {
  const chips = tags.map((name) => {
    const on = chosen.includes(name)
    return html`<button type="button" class="${classes('chip', on && 'active')}" ${attributes({ ...attrs, 'data-action': action })} data-proof-tag="${name}" aria-pressed="${String(on)}">${name}</button>`
  })
  return html`${chips.length > 0 && html`<div class="chips" role="group" aria-label="${t('proof.tags')}">${chips}</div>`}`
}
