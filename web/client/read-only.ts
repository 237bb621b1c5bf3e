/** Read-only view of data that a single file may change, including its rows and records. */
export type ReadOnly<Own> = { readonly [Name in keyof Own]: ReadOnlyMember<Own[Name]> }

type ReadOnlyMember<Value> =
  Value extends Array<infer Row> ? ReadonlyArray<Readonly<Row>> : Value extends object ? Readonly<Value> : Value
