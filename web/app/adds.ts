import type { PayExtra } from '../checkout/pay-session.ts'
import type { Content } from '../ui/html.ts'

/** What a subject may add to screens of another, by the place where it stands. The screen reads it when it draws. */
export interface Adds {
  /** What some payments ask beside their amount. */
  payment: PayExtra
  /** Below an open receipt. */
  receipt: (saleId: string) => Content
  /** In the sheet of a customer. */
  customer: (customerId: string) => Content
  /** In the owner's list of settings. */
  settings: () => Content
}

export function createAdds() {
  const places: { [Place in keyof Adds]: Adds[Place][] } = { payment: [], receipt: [], customer: [], settings: [] }
  return {
    add<Place extends keyof Adds>(place: Place, one: Adds[Place]): void {
      places[place].push(one)
    },
    to: <Place extends keyof Adds>(place: Place): readonly Adds[Place][] => places[place],
  }
}
