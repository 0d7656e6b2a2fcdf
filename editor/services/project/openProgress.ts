import type { PageState } from './sessionState'

/** What an open shows while it runs. Of several only the newest counts: its token tells. */
export class OpenProgress {
  private token = 0

  constructor(private readonly state: PageState) {}

  begin(status: string | null, name?: string | null): number {
    this.token++
    this.state.openStatus.value = status
    this.state.openProgress.value = null
    this.state.openingName.value = name?.trim() || null
    return this.token
  }

  /** Without a token it is shown in any case. */
  show(token: number | null, status: string, progress: { done: number; total: number } | null): void {
    if (token !== null && this.isSuperseded(token)) return
    this.state.openStatus.value = status
    this.state.openProgress.value = progress
  }

  end(token: number): void {
    if (!this.isSuperseded(token)) this.clear()
  }

  /** Drops the open in progress, whatever it answers. */
  cancel(): void {
    this.token++
    this.clear()
  }

  clear(): void {
    this.state.openStatus.value = null
    this.state.openProgress.value = null
    this.state.openingName.value = null
  }

  isSuperseded(token: number): boolean {
    return token !== this.token
  }
}
