/** What one file changes, as all others get it: they read it, and so they do its rows and records. */
export type ReadOnly<Own> = { readonly [Name in keyof Own]: ReadOnlyMember<Own[Name]> }

type ReadOnlyMember<Value> =
  Value extends Array<infer Row> ? ReadonlyArray<Readonly<Row>> : Value extends object ? Readonly<Value> : Value
