/*
 * Puts a task straight into the store for tests, with defaults for whatever they leave out.
 */
import type { Store } from '../store.ts'
import type { Task } from '../task-hub/catalog.ts'

/** Offers a task, as whoever runs the service would. */
export function offerTask(store: Store, id: string, { url = 'https://jobs.example.com/', ...task }: OfferedTask = {}) {
  // The id and the address have columns of their own and stay out of the JSON. Fields that a test
  // gives replace these defaults.
  const document: Omit<Task, 'id'> = {
    title: `Task ${id}`,
    source: { id: 'board', name: 'The Board' },
    content_state: 'active',
    published_at: '2029-12-30T08:00:00Z',
    last_verified_at: '2029-12-31T08:00:00Z',
    ...task,
  }
  store.run('INSERT INTO tasks (id, document, source_url) VALUES (?, ?, ?)', id, JSON.stringify(document), url)
}

type OfferedTask = Partial<Omit<Task, 'id'>> & { url?: string }
