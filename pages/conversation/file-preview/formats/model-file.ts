/*
 * Turns the bytes of a 3D file into a three.js object. The extension alone picks the loader, and
 * whatever is not STL, PLY or OBJ goes to the glTF loader. Only glTF scenes keep the materials of
 * the file; the meshes and point clouds of the others get a plain one here, in the file's vertex
 * colours or else in a colour of the theme.
 */
import { decodeText } from '@velmor/shared/text-encoding';
import {
  type BufferGeometry,
  DoubleSide,
  LoadingManager,
  Mesh,
  MeshStandardMaterial,
  type Object3D,
  Points,
  PointsMaterial,
} from 'three';
import { GLTFLoader } from 'three/addons/loaders/GLTFLoader.js';
import { OBJLoader } from 'three/addons/loaders/OBJLoader.js';
import { PLYLoader } from 'three/addons/loaders/PLYLoader.js';
import { STLLoader } from 'three/addons/loaders/STLLoader.js';
import { colorOf } from '../../../shell/base/theme-tokens.ts';
import { PreviewFailure } from './preview-failure.ts';

const STL_HEADER_BYTES = 84;
const STL_TRIANGLE_BYTES = 50;

/** The scene of an STL, OBJ, PLY or glTF file. Other files that it refers to are not loaded. */
export async function parseModel(bytes: Uint8Array<ArrayBuffer>, extension: string): Promise<Object3D> {
  // Apart from OBJ, the loaders get `bytes.buffer`, so `bytes` must span its whole buffer and not
  // be a view into a larger one.
  if (extension === 'stl') return stlOf(bytes);
  if (extension === 'ply') {
    const geometry = new PLYLoader().parse(bytes.buffer);
    // Without an index there are no faces to draw, so the vertices are shown as a point cloud.
    return geometry.index ? meshOf(geometry) : pointsOf(geometry);
  }
  if (extension === 'obj') {
    return withPlainMaterials(new OBJLoader().parse(decodeText(bytes)));
  }
  const embeddedOnly = new LoadingManager().setURLModifier((address) => {
    // The loader itself makes "blob:" addresses for pictures packed into a binary glTF, so they
    // must pass, too.
    if (/^(?:data|blob):/i.test(address)) return address;
    // The loader continues without a missing texture, but not without a buffer.
    if (/\.(?:png|jpe?g|webp|avif)$/i.test(address)) return 'data:,';
    throw new PreviewFailure('unsupported');
  });
  return (await new GLTFLoader(embeddedOnly).parseAsync(bytes.buffer, '')).scene;
}

function stlOf(bytes: Uint8Array<ArrayBuffer>): Object3D {
  // The loader allocates for the stated number of triangles before it reads them.
  const isText = decodeText(bytes.subarray(0, 10)).includes('solid');
  // The count fills the last four bytes of the header, in little-endian order. For 12 triangles
  // the file needs 84 + 12 * 50 = 684 bytes. In a text file these bytes are just characters, so
  // the check is skipped.
  const triangles = new DataView(bytes.buffer).getUint32(STL_HEADER_BYTES - 4, true);
  if (!isText && STL_HEADER_BYTES + triangles * STL_TRIANGLE_BYTES > bytes.length)
    throw new Error('The STL is cut off');
  // The format's convention is that Z points up.
  return meshOf(new STLLoader().parse(bytes.buffer)).rotateX(-Math.PI / 2);
}

function withPlainMaterials(root: Object3D): Object3D {
  root.traverse((each) => {
    // Lines and points in an OBJ file are no meshes and keep the loader's material.
    if (each instanceof Mesh) each.material = materialOf(each.geometry);
  });
  return root;
}

function meshOf(geometry: BufferGeometry): Mesh {
  return new Mesh(geometry, materialOf(geometry));
}

function materialOf(geometry: BufferGeometry): MeshStandardMaterial {
  // Flat shading takes the normals from the faces, so the geometry needs none. Drawing both sides
  // keeps faces visible whose corners are listed in the opposite order.
  return new MeshStandardMaterial({ ...colorsOf(geometry), flatShading: true, roughness: 0.6, side: DoubleSide });
}

function pointsOf(geometry: BufferGeometry): Points {
  return new Points(geometry, new PointsMaterial({ ...colorsOf(geometry), size: 2, sizeAttenuation: false }));
}

function colorsOf(geometry: BufferGeometry) {
  // Vertex colours are multiplied by the material's colour, so the theme's colour is left out
  // where it would tint them.
  return geometry.hasAttribute('color') ? { vertexColors: true } : { color: colorOf('control', false) };
}
