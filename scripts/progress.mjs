const EVERY_MS = 10_000

/** Tells now and then how far the tests are, in whole lines: on a screen as in a log. */
export default class Progress {
  onTestRunStart(files) {
    this.open = new Set(files.map(({ moduleId }) => moduleId))
    const all = this.open.size
    const tell = () => console.log(`  ${all - this.open.size} of ${all} test files done`)
    this.timer = setInterval(tell, EVERY_MS)
  }

  onTestModuleEnd({ moduleId }) {
    this.open.delete(moduleId)
  }

  onTestRunEnd() {
    clearInterval(this.timer)
  }
}
