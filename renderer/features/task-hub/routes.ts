/*
 * Declares the three pages of the task hub for the router, each loaded when it is first needed.
 * They share access and layout through one object spread into their meta, and differ in title and
 * telemetry name.
 */
import type { RouteRecordRaw } from 'vue-router'
import { lazyRoute } from '../../shell/state/route-load-failure.ts'

/** "tasks/mine" comes before the addresses of single tasks. */
export function createTaskHubRoutes(): RouteRecordRaw[] {
  // Without "as const" both values would widen to plain strings.
  const frame = { access: 'authenticated', layout: 'desktop-shell' } as const
  // The first route alone carries a navigation entry; the other two have only a title.
  return [
    {
      path: 'tasks',
      name: 'TaskHubDiscover',
      component: lazyRoute('task-hub-discover', () => import('./TaskHubDiscoverPage.vue')),
      meta: {
        ...frame,
        titleKey: 'desktop.vnext.routes.taskHub',
        telemetryScreen: 'task_hub_discover',
        navigation: { labelKey: 'desktop.vnext.routes.taskHub', section: 'primary', order: 10, icon: 'tasks' },
      },
    },
    {
      path: 'tasks/mine',
      name: 'TaskHubMyTasks',
      component: lazyRoute('task-hub-my-tasks', () => import('./TaskHubMyTasksPage.vue')),
      meta: { ...frame, titleKey: 'desktop.vnext.routes.myTasks', telemetryScreen: 'task_hub_my_tasks' },
    },
    {
      path: 'tasks/:taskId',
      name: 'TaskHubDetail',
      component: lazyRoute('task-hub-detail', () => import('./TaskHubDetailPage.vue')),
      meta: { ...frame, titleKey: 'desktop.vnext.routes.taskDetail', telemetryScreen: 'task_hub_detail' },
    },
  ]
}

/**
 * Built once, when the module is first imported; calling the function gives a fresh array.
 */
export default createTaskHubRoutes()
