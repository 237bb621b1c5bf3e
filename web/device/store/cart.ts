import type { CartSnapshot } from '../envelope.ts'

type Cart = Partial<CartSnapshot> | null | undefined

function isBlank(cart: Cart): boolean {
  return (
    !cart?.basket?.length &&
    !cart?.customerId &&
    !cart?.basketDiscount &&
    !cart?.diningOption &&
    !cart?.basketNote &&
    !cart?.currentTicket &&
    !cart?.redeemedPoints &&
    !cart?.basketCatalog
  )
}

const content = (cart: Cart) => JSON.stringify({ ...cart, basketCatalog: null })

/**
 * True if the basket has to be stored again. Avoids needless writes, since the Android app stores the whole workspace
 * each time. The frozen catalogue is compared by identity: comparing its thousands of rows would cost more than a
 * write.
 */
export function cartChanged(stored: Cart, next: Cart): boolean {
  if (isBlank(next)) return !isBlank(stored)
  return !stored || stored.basketCatalog !== next?.basketCatalog || content(stored) !== content(next)
}
