/*
 * Compares the free disk space with the size of the media cache and keeps the figures and the open
 * flag in module state, so that all users of the composable share one prompt. A check fills the
 * snapshot and may open the prompt; clearing or dismissing closes it, and a reset lets it open
 * again.
 */
import { readonly, ref } from 'vue'
import type { DiskSpace } from '../../bridge/app'
import { currentEditorShell } from './editorShell'
import { clearMediaCache, mediaCacheUsage } from './mediaCache'

export interface StorageSnapshot {
  /** Bytes of the volume that holds the application's data. */
  free: number
  total: number
  cacheBytes: number
  cacheFiles: number
}

const gib = 1024 ** 3
const lowDiskBytes = 10 * gib
const largeCacheBytes = gib
const checkIntervalMs = 10 * 60_000

const open = ref(false)
const snapshot = ref<StorageSnapshot | null>(null)
let hasOpened = false
/**
 * Lets the first check pass whatever the time.
 */
let checkedAt = -Infinity

/** Offers once per page to empty the cache, when the disk runs low while the cache holds much. */
export function useStoragePrompt() {
  return { open: readonly(open), snapshot: readonly(snapshot), checkStorage, clearFromPrompt, dismiss }
}

async function checkStorage(now = Date.now()): Promise<StorageSnapshot | null> {
  if (hasOpened || now - checkedAt < checkIntervalMs) return null
  // Set before the first await, so that a second call meanwhile returns null; a failed disk
  // reading uses up the ten minutes too.
  checkedAt = now
  const disk = await diskSpace()
  if (!disk) return null
  const { bytes, files } = await mediaCacheUsage()
  const figures = { free: disk.free, total: disk.total, cacheBytes: bytes, cacheFiles: files }
  snapshot.value = figures
  // Both bounds are strict: 8 GiB free with a 1.5 GiB cache opens the prompt, a cache of exactly 1
  // GiB does not.
  if (disk.free < lowDiskBytes && bytes > largeCacheBytes) {
    hasOpened = true
    open.value = true
  }
  return figures
}

async function diskSpace(): Promise<DiskSpace | null> {
  try {
    return (await currentEditorShell()?.diskSpace?.()) ?? null
  } catch {
    return null
  }
}

async function clearFromPrompt(): Promise<void> {
  await clearMediaCache()
  const { bytes, files } = await mediaCacheUsage()
  if (snapshot.value) snapshot.value = { ...snapshot.value, cacheBytes: bytes, cacheFiles: files }
  dismiss()
}

function dismiss(): void {
  open.value = false
}

/** Called at sign-out. */
export function resetStoragePrompt(): void {
  open.value = false
  snapshot.value = null
  hasOpened = false
  checkedAt = -Infinity
}
