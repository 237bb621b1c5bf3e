/** An item, or one of its variants. */
export interface Goods {
  itemId: string
  variantId?: string | null | undefined
}

export const sameGoods = (a: Goods, b: Goods): boolean =>
  a.itemId === b.itemId && (a.variantId ?? null) === (b.variantId ?? null)
