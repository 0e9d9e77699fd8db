/*
 * Shows a 3D model that can be turned and zoomed with the pointer. The model is parsed and its
 * bounding sphere measured first, because the camera's position, its clipping planes and the zoom
 * limit are all multiples of the sphere's radius. An effect then creates the renderer on the
 * mounted canvas and returns the cleanup. Frames are drawn on demand, from the controls' changes
 * and from the size observer.
 */
import { useEffect, useRef } from 'react';
import {
  Box3,
  DirectionalLight,
  HemisphereLight,
  MathUtils,
  type Object3D,
  PerspectiveCamera,
  Scene,
  Sphere,
  Vector3,
  WebGLRenderer,
} from 'three';
import { OrbitControls } from 'three/addons/controls/OrbitControls.js';
import { useTranslation } from '../../../shell/base/translation.ts';
import { parseModel } from '../formats/model-file.ts';
import { PreviewFailure } from '../formats/preview-failure.ts';
import { PreviewNotice } from '../parts/preview-notice.tsx';
import type { PreviewSource } from '../preview-source.ts';

/** Across the shorter side of the pane. */
const VIEW_ANGLE_DEGREES = 35;
/** In radii of the model: far enough to see all of it under that angle. */
const CAMERA_DISTANCE = 3.6;

export async function read(source: PreviewSource) {
  const model = await parseModel(await source.bytes(), source.extension);
  const bounds = new Box3().setFromObject(model).getBoundingSphere(new Sphere());
  // An empty model has a negative radius and broken coordinates give NaN. The negated test catches
  // both, and a single point too.
  if (!(bounds.radius > 0 && Number.isFinite(bounds.radius))) throw new Error('The model has no geometry');
  return <ModelView source={source} model={model} bounds={bounds} />;
}

function ModelView({ source, model, bounds }: { source: PreviewSource; model: Object3D; bounds: Sphere }) {
  const { t } = useTranslation();
  const canvas = useRef<HTMLCanvasElement>(null);
  useEffect(() => {
    if (!canvas.current) return;
    // The context is requested here so that a missing WebGL 2 becomes its own message rather than
    // an exception from the renderer.
    const context = canvas.current.getContext('webgl2');
    if (!context) return source.fail(new PreviewFailure('no3d'));
    return showModel(new WebGLRenderer({ canvas: canvas.current, context }), model, bounds);
  }, [source, model, bounds]);
  return (
    <div className="flex h-full flex-col">
      <canvas
        ref={canvas}
        role="img"
        aria-label={source.name}
        className="min-h-0 w-full flex-1 basis-0 cursor-grab bg-surface-3"
      />
      <PreviewNotice>{t('filePreview.modelHint')}</PreviewNotice>
    </div>
  );
}

/** Draws only when the view or the size changes. @returns What releases the graphics memory. */
function showModel(renderer: WebGLRenderer, model: Object3D, { center, radius }: Sphere): () => void {
  const canvas = renderer.domElement;
  const camera = new PerspectiveCamera(VIEW_ANGLE_DEGREES, 1, radius / 100, radius * 100);
  // At 35° the sphere just fits from 1 / sin(17.5°) ≈ 3.33 radii, so 3.6 leaves a small margin.
  camera.position.copy(center).add(new Vector3(1, 0.8, 1.3).setLength(radius * CAMERA_DISTANCE));
  const headlight = new DirectionalLight(undefined, 2);
  headlight.position.set(0.6, 1, 1);
  // The light hangs on the camera and turns with it, so the side in view is lit. This works only
  // because the camera itself is added to the scene below.
  camera.add(headlight, headlight.target);
  const scene = new Scene().add(model, camera, new HemisphereLight(undefined, 'gray', 1.6));
  const draw = () => renderer.render(scene, camera);

  const controls = new OrbitControls(camera, canvas);
  controls.target.copy(center);
  controls.maxDistance = radius * 50;
  controls.update();
  controls.addEventListener('change', draw);

  const observer = new ResizeObserver(() => {
    const { clientWidth: width, clientHeight: height } = canvas;
    // A hidden pane has no size, and the aspect would be 0 or NaN.
    if (width === 0 || height === 0) return;
    renderer.setDrawingBufferSize(width, height, devicePixelRatio);
    camera.aspect = width / height;
    // The camera's angle is vertical, so a narrow pane needs a wider one. With an aspect of 0.5,
    // 0.315 becomes 0.631 and the angle about 64.5°, which keeps 35° across the width.
    const halfHeight = Math.tan(MathUtils.degToRad(VIEW_ANGLE_DEGREES / 2)) / Math.min(1, camera.aspect);
    camera.fov = MathUtils.radToDeg(2 * Math.atan(halfHeight));
    camera.updateProjectionMatrix();
    draw();
  });
  // The observer also reports once right after this call, and that report draws the first frame.
  observer.observe(canvas);

  return () => {
    observer.disconnect();
    controls.dispose();
    renderer.dispose();
    renderer.forceContextLoss();
  };
}
