/** What others do when somebody comes or goes, or the workspace does. */
export interface SessionWatcher {
  /** Somebody else may take over: what is being typed is kept. */
  saveDrafts?(): Promise<void>
  /** The page is drawn, whatever workspace is open by now: the shop's own, a demo, practice, or none. It is
   * idle where nobody works here. */
  shown?(page: { idle: boolean }): void
  /** Money came for the order at hand, and no other till knows of it yet. */
  holdsMoney?(): boolean
  /** This workspace is about to go: other tills must not reach it. */
  stop?(): void
  /** A sync is over, however it ended, or another window wrote: the workspace may have changed. */
  afterSync?(): void
  /** How many tasks wait for a member in the shop at work. */
  pendingTasks?(staffId: string): number
}

/** A draft that can't be kept stops nobody from leaving. */
export async function saveDrafts(watchers: readonly SessionWatcher[]): Promise<void> {
  await Promise.allSettled(watchers.map(async (watcher) => watcher.saveDrafts?.()))
}
