import type { SignText } from './snapshot.ts'

/** Requests signatures through a window event, which nothing handles on a till without a display. */

export const SIGN_EVENT = 'tobrena:display-sign'

export interface SignRequest extends SignText {
  /** Set synchronously by the listener: the customer sees the request. */
  accepted?: boolean
  onImage(image: string): unknown
  onEnd(): unknown
}

export type SignDetail = SignRequest | { id: string; cancel: true }

/** Shows the customer a text to sign. */
export function askOnDisplay(page: Document, request: SignRequest) {
  const dispatch = (detail: SignDetail) => page.defaultView?.dispatchEvent(new CustomEvent(SIGN_EVENT, { detail }))
  dispatch(request)
  return { accepted: request.accepted === true, cancel: () => dispatch({ id: request.id, cancel: true }) }
}
