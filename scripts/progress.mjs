const INTERVAL_MS = 10_000

/** Prints the progress of the tests at intervals, in whole lines, which a log can hold too. */
export default class Progress {
  onTestRunStart(files) {
    this.open = new Set(files.map(({ moduleId }) => moduleId))
    const total = this.open.size
    const report = () => console.log(`  ${total - this.open.size} of ${total} test files done`)
    this.timer = setInterval(report, INTERVAL_MS)
  }

  onTestModuleEnd({ moduleId }) {
    this.open.delete(moduleId)
  }

  onTestRunEnd() {
    clearInterval(this.timer)
  }
}
