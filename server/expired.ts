/**
 * Deletes what expired before `time`. Called whenever a row is added, so that a server that runs for months holds no more
 * than one that has just started.
 */
export function dropExpired(rows: Map<string, { expiresAt: number }>, time: number): void {
  for (const [id, { expiresAt }] of rows) if (expiresAt < time) rows.delete(id)
}
