/**
 * Turns the step that an export has reached into a row of milestones, and works out the file size
 * text and the pixel box for a frame. The functions keep no state and don't call each other;
 * milestonesAt relies on the order of MILESTONES to tell what is done from what is still to come.
 */
export type ExportStep = 'configure' | 'destinations' | 'generating' | 'ready' | 'done'

interface Milestone {
  label: string
  state: 'done' | 'current' | 'later'
}

const MILESTONES: { label: string; steps: ExportStep[] }[] = [
  { label: 'Video', steps: ['configure'] },
  { label: 'Destination', steps: ['destinations'] },
  { label: 'Render', steps: ['generating', 'ready'] },
  { label: 'Done', steps: ['done'] },
]

/** The video of a post has one place to go. */
export function milestonesAt(step: ExportStep, isVariant: boolean): Milestone[] {
  const shown = MILESTONES.filter(({ label }) => !(isVariant && label === 'Destination'))
  // Without its Destination entry, a variant at 'destinations' gives -1 here, and every milestone
  // is 'later'.
  const current = shown.findIndex(({ steps }) => steps.includes(step))
  return shown.map(({ label }, index) => ({
    label,
    state: index < current ? 'done' : index === current ? 'current' : 'later',
  }))
}

/** "512 KB", "12.3 MB". */
export function fileSizeText(bytes: number): string {
  const KB = 1024
  return bytes < KB * KB ? `${(bytes / KB).toFixed(0)} KB` : `${(bytes / KB / KB).toFixed(1)} MB`
}

const BOX = { width: 560, height: 330 }

/** The largest box for a frame of this shape. */
export function stageBoxOf(frame: { width: number; height: number }, controlsHeight = 0) {
  // The smaller ratio lets both sides fit: 1080 × 1920 is scaled by 330 / 1920 to 186 × 330. The
  // controls' height is added afterwards, unscaled.
  const scale = Math.min(BOX.width / frame.width, BOX.height / frame.height)
  return {
    width: `${Math.round(frame.width * scale)}px`,
    height: `${Math.round(frame.height * scale) + controlsHeight}px`,
  }
}
