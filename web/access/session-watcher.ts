/** Lets other subjects react to members who sign in or out, and to changes of the workspace. */
export interface SessionWatcher {
  /** Saves what is being typed, before another member takes over. */
  saveDrafts?(): Promise<void>
  /**
   * Called after each redraw, in any workspace: the real one, a demo, training or none. `idle` is true if nobody is
   * signed in.
   */
  afterRender?(page: { idle: boolean }): void
  /** True if money was received for the current order and no other till knows of it yet. */
  holdsMoney?(): boolean
  /** Called before the workspace is removed or replaced: other tills must not reach it any more. */
  stop?(): void
  /** Called after each sync, even a failed one, and after writes by another window. */
  afterSync?(): void
  /** Number of tasks that a member has in the active store. */
  pendingTasks?(staffId: string): number
}

/** Never throws: nobody must be kept from leaving by a draft that can't be saved. */
export async function saveDrafts(watchers: readonly SessionWatcher[]): Promise<void> {
  await Promise.allSettled(watchers.map(async (watcher) => watcher.saveDrafts?.()))
}
