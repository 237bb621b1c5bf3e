import { PROOF_TAGS_MAX } from '../../shared/payments/proofs.ts'
import { t } from '../i18n.ts'
import { type Attributes, attributes, classes, html, type Markup } from '../ui/html.ts'
import { uiIcon } from '../ui/icons.ts'

/** Photos and tags that prove a payment. */

interface ProofThumbs {
  photos: readonly string[]
  /** The URL of a new or a stored photo. */
  src(photo: string): string
  /** The action that removes a photo, if allowed. */
  remove?: string | false
  /** Identifies the payment to the actions. */
  attrs: Attributes
}

export function proofThumbsHTML({ photos, src, remove, attrs }: ProofThumbs): Markup {
  const thumbs = photos.map((photo, index) => {
    const n = index + 1
    const photoAttrs = attributes({ ...attrs, 'data-at': index })
    return html`<span class="proof-thumb"><button type="button" class="proof-photo" data-action="proof-view" ${photoAttrs} aria-label="${t('proof.view', { n })}"><img src="${src(photo)}" alt="${t('proof.photoAlt', { n })}"></button>${
      remove &&
      html`<button type="button" class="icon-button" ${attributes({ 'data-action': remove })} ${photoAttrs} aria-label="${t('proof.remove', { n })}">${uiIcon('close')}</button>`
    }</span>`
  })
  return html`${thumbs}`
}

/** The server refuses payments with more tags. */
export const toggleTag = (tags: readonly string[], name: string): string[] =>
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
