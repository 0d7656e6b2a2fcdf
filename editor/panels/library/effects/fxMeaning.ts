/*
 * Scores the effects of the catalogue by how close their meaning is to a query, using embedding
 * vectors from the cloud. The catalogue's vectors come from page storage if they still fit,
 * otherwise from one request whose answer is stored. The query's vector is then compared with each
 * of them. A missing organisation, a failed request or an answer of the wrong size ends as null,
 * not as an exception.
 */
import { FX_CATALOG } from '../../../model/fx/catalog'
import type { FxCatalogEntry } from '../../../model/fx/entry'
import { currentEditorShell } from '../../../services/editorShell'
import { pageStorage, storedJson } from '../../../services/storage'
import { VideoEditorApi } from '../../../services/videoEditorApi'
import type { FxSimilarities } from './fxSearch'

const CACHE_KEY = 'tovu-mallo:fx-vectors'

interface FxVectorCache {
  fingerprint: string
  model: string
  vectors: Record<string, number[]>
}
type FxVectors = ReadonlyMap<string, number[]>

export function cosineSimilarity(a: readonly number[], b: readonly number[]): number {
  let [dot, aa, bb] = [0, 0, 0]
  for (let i = 0; i < Math.min(a.length, b.length); i++) {
    const [x = 0, y = 0] = [a[i], b[i]]
    dot += x * y
    aa += x * x
    bb += y * y
  }
  // A vector of length zero, or an empty one, gives 0 here and avoids a division by zero. Example:
  // [1, 0] and [1, 1] give 1 / sqrt(2), about 0.71.
  return aa && bb ? dot / Math.sqrt(aa * bb) : 0
}

/** Changes with every word that is embedded (32-bit FNV-1a). */
export function catalogFingerprint(entries: readonly FxCatalogEntry[] = FX_CATALOG): string {
  const text = entries
    .map(({ key, title, description, tags }) => [key, title, description, tags.join(',')].join('\u0001'))
    .join('\u0002')
  let hash = 2166136261
  // Math.imul keeps the product within 32 bits; a plain multiplication would lose its low bits.
  for (let i = 0; i < text.length; i++) hash = Math.imul(hash ^ text.charCodeAt(i), 16777619)
  // The shift makes the signed result unsigned, so the hex text has no minus sign.
  return (hash >>> 0).toString(16)
}

const textOf = ({ title, description, tags }: FxCatalogEntry) =>
  `${title}. ${description} Tags: ${tags.join(', ')}.`

export async function fetchFxEmbeddings(
  texts: string[],
): Promise<{ model: string; vectors: number[][] } | null> {
  const orgId = currentEditorShell()?.connection.orgId
  if (!orgId) return null
  try {
    const { data } = await VideoEditorApi.embedFxTexts(orgId, texts)
    return Array.isArray(data?.vectors) ? data : null
  } catch {
    return null
  }
}

function readCache(): FxVectorCache | null {
  const cache = storedJson(pageStorage, CACHE_KEY) as FxVectorCache | null
  const isCurrent = cache?.fingerprint === catalogFingerprint()
  // The count is compared as well, so a stored set that lacks an entry is fetched again.
  return isCurrent && Object.keys(cache.vectors).length === FX_CATALOG.length ? cache : null
}

/** What the catalogue means, in vectors; null while the cloud can't say. */
export async function loadFxVectors(): Promise<FxVectors | null> {
  const cache = readCache()
  if (cache) return new Map(Object.entries(cache.vectors))
  const answer = await fetchFxEmbeddings(FX_CATALOG.map(textOf))
  // Vectors are matched to entries by position, so the counts must agree; a null answer also fails
  // this comparison.
  if (answer?.vectors.length !== FX_CATALOG.length) return null
  const { model } = answer
  const vectors = new Map(FX_CATALOG.map(({ key }, index) => [key, answer.vectors[index] ?? []]))
  const next: FxVectorCache = {
    fingerprint: catalogFingerprint(),
    model,
    vectors: Object.fromEntries(vectors),
  }
  pageStorage.set(CACHE_KEY, JSON.stringify(next))
  return vectors
}

// One request for the catalogue and one for each query, for the life of the page.
let catalogVectors: Promise<FxVectors | null> | undefined
const queryVectors = new Map<string, Promise<number[] | null>>()

function vectorOfQuery(query: string): Promise<number[] | null> {
  const key = query.trim().toLowerCase()
  const known = queryVectors.get(key)
  if (known) return known
  // The promise itself is stored, so two equal queries made at once share one request. A null from
  // a failure is kept in the same way.
  const asked = fetchFxEmbeddings([key]).then(answer => answer?.vectors[0] ?? null)
  queryVectors.set(key, asked)
  return asked
}

export function useFxSemanticSearch() {
  return {
    /** How near each entry is to the meaning of the query; null when only words can tell. */
    async similarities(query: string): Promise<FxSimilarities | null> {
      catalogVectors ??= loadFxVectors()
      const vectors = await catalogVectors
      // The query is not sent when the catalogue has no vectors to compare it with.
      const wanted = vectors && (await vectorOfQuery(query))
      if (!wanted) return null
      return new Map([...vectors].map(([key, vector]) => [key, cosineSimilarity(wanted, vector)]))
    },
  }
}
