/** What a line is about: an item, or one of its variants. */
export interface Goods {
  itemId: string
  variantId?: string | null | undefined
}

export const sameGoods = (one: Goods, other: Goods): boolean =>
  one.itemId === other.itemId && (one.variantId ?? null) === (other.variantId ?? null)
