/**
 * Deletes what expired before `time`. Called whenever a row is added: otherwise rows of callers who never came back would
 * stay until a restart.
 */
export function dropExpired(rows: Map<string, { expiresAt: number }>, time: number): void {
  for (const [id, { expiresAt }] of rows) if (expiresAt < time) rows.delete(id)
}
