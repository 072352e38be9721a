/*
 * Starts the renderer and puts its graph state, case and session functions on the global object,
 * where scripts that a test evaluates in the page can reach them. The exported type describes that
 * object.
 */
import '../../app/renderer/main.ts';
import { loadNetwork } from '../../app/renderer/graph/loading.ts';
import { motion } from '../../app/renderer/graph/motion.ts';
import { graph } from '../../app/renderer/graph/state.ts';
import { toScreen } from '../../app/renderer/graph/viewport.ts';
import { setActiveCase } from '../../app/renderer/page/open-case.ts';
import { perform } from '../../app/renderer/page/operations.ts';
import { forgetSession, holdSession, publishSession } from '../../app/renderer/page/session.ts';

/** Where the nodes of Link Analysis are drawn, in the window. */
const placesOfNodes = () => {
  const { left = 0, top = 0 } = document.getElementById('graph-canvas')?.getBoundingClientRect() ?? {};
  return Object.fromEntries(
    graph.network.nodes.map((node) => {
      // The result counts from the canvas's corner, so its offset is added: x 50 in a canvas at
      // left 200 gives 250.
      const { x, y } = toScreen(motion.view, node);
      return [node.id, { x: left + x, y: top + y }];
    }),
  );
};

const graphTools = {
  graph,
  motion,
  loadNetwork,
  placesOfNodes,
  setActiveCase,
  perform,
  forgetSession,
  holdSession,
  publishSession,
};
export type GraphTools = typeof graphTools;
Object.assign(globalThis, { graphTools });
