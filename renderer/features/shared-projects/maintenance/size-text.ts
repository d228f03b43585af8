/**
 * Writes a byte count as MiB, so 1572864n becomes 1.5 MiB.
 */
const MIB = 1024 * 1024

export function mebibytes(bytes: bigint): string {
  return `${(Number(bytes) / MIB).toLocaleString(undefined, { maximumFractionDigits: 2 })} MiB`
}
