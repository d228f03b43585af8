/**
 * Finds the runs of conversation ?1 that count: those on its active branch that nobody has taken back. Whoever needs
 * them adds more conditions with "AND", or asks for their ids within another query.
 */
export const SHOWN_RUNS = runsFrom('SELECT branch, :all, :all FROM conversation WHERE id = ?1')

/** The same on branch ?2. */
export const RUNS_ON_BRANCH = runsFrom('SELECT ?2, :all, :all')

/** `start` names the branch, and that nothing on it is too late. */
function runsFrom(start: string): string {
  return `
  WITH RECURSIVE line (branch, last_message, end) AS (
    ${start.replaceAll(':all', String(Number.MAX_SAFE_INTEGER))}
    UNION ALL
    SELECT branch.parent, min(last_message, fork_seq), min(end, created_seq)
      FROM line JOIN branch ON branch.id = line.branch
  )
  SELECT run.* FROM run CROSS JOIN line USING (branch)
    WHERE conversation = ?1 AND retracted_seq IS NULL AND message_seq <= last_message AND first_seq < end`
}
