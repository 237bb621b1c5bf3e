import type { SignText } from './snapshot.ts'

/** Whoever wants something signed asks by an event of the window: a till without a display has nobody who listens. */

export const SIGN_EVENT = 'tobrena:display-sign'

export interface SignRequest extends SignText {
  /** Told in the same moment: whether the customer sees it. */
  accepted?: boolean
  onImage(image: string): unknown
  onEnd(): unknown
}

export type SignDetail = SignRequest | { id: string; cancel: true }

/** Shows a text to the customer, and a pad to sign it. */
export function askOnDisplay(page: Document, asked: SignRequest) {
  const tell = (detail: SignDetail) => page.defaultView?.dispatchEvent(new CustomEvent(SIGN_EVENT, { detail }))
  tell(asked)
  return { accepted: asked.accepted === true, cancel: () => tell({ id: asked.id, cancel: true }) }
}
