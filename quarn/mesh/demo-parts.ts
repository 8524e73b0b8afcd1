/*
 * Builds the demonstration parts from numbers and lists them under their keys. Most shapes begin
 * as flat outlines that are pierced and raised to a height, or as a profile of radius and height
 * that is spun; the pieces are then placed and joined into one part. The list holds functions, so
 * a shape is made only when it is asked for. Matrices here are three rows of four numbers, the
 * fourth of each row being the shift.
 */
import { bent, disc, part, pierced, polygon, raised, rod, rounded, spun, upright } from "./shapes";
import { moved, type Soup, transformed } from "./soup";

export type DemoPart = { key: string; name: string; shape: () => Soup };

/**
 * Turns counterclockwise seen from above: at 90 degrees the point (1, 0) goes to (0, 1).
 */
const turnedZ = (soup: Soup, degrees: number) => {
  const a = (degrees * Math.PI) / 180;
  const [c, s] = [Math.cos(a), Math.sin(a)];
  return transformed(soup, [c, -s, 0, 0, s, c, 0, 0, 0, 0, 1, 0]);
};

/**
 * A count of 4 gives 0, 90, 180 and 270 degrees; 360 is left out, as it would double the first
 * piece.
 */
const around = (count: number, make: (degrees: number, index: number) => Soup) =>
  Array.from({ length: count }, (_, index) => make((360 * index) / count, index));

/** A wheel's outline: teeth with sloping flanks. */
function toothed(teeth: number, inner: number, outer: number) {
  // The first number of each pair is a fraction of one tooth's share of the circle. The flank
  // rises from 0.22 to 0.36, the tip lasts until 0.64 and the fall ends at 0.78; the next tooth's
  // first point closes the valley. For tooth 6 of 24, the fraction 0.36 lies at 6.36 / 24 of a
  // turn, or 95.4 degrees.
  return polygon(
    Array.from({ length: teeth }, (_, tooth) =>
      (
        [
          [0, inner],
          [0.22, inner],
          [0.36, outer],
          [0.64, outer],
          [0.78, inner],
        ] as const
      ).map(([part, radius]) => {
        const angle = ((tooth + part) / teeth) * Math.PI * 2;
        return [radius * Math.cos(angle), radius * Math.sin(angle)] as const;
      }),
    ).flat(),
  );
}

function hook(): Soup {
  const arm = polygon([
    [0, 6],
    [0, 20],
    [22, 14],
    [30, 18],
    [33, 31],
    [39, 30],
    [37, 12],
    [27, 5],
    [12, 5],
  ]);
  const plate = pierced(rounded(-12, 0, 24, 62, 5), disc(0, 54, 2.4), disc(0, 32, 2.4));
  // The plate lies on the bed and the arm reaches up from it.
  const standing = upright(raised(arm, 12, 1));
  // Sends x to height, y to x and z to y. The 4 lifts the arm onto the plate's thickness, and the
  // 6 is half the arm's own thickness of 12.
  const risen = transformed(standing, [0, 1, 0, 6, 0, 0, 1, 0, 1, 0, 0, 4]);
  return part(raised(plate, 4, 0.8), risen);
}

function box(): Soup {
  const floor = rounded(0, 0, 80, 56, 6);
  const wall = pierced(rounded(0, 0, 80, 56, 6), rounded(2, 2, 76, 52, 4));
  const across = polygon([
    [2, 27.2],
    [78, 27.2],
    [78, 28.8],
    [2, 28.8],
  ]);
  const along = polygon([
    [39.2, 2],
    [40.8, 2],
    [40.8, 27.2],
    [39.2, 27.2],
  ]);
  // Floor and wall together reach 30, while the dividers end at 23.6. That leaves 6.4 free under
  // the top edge, enough for the lid's rim, which is 4 high.
  return part(
    raised(floor, 1.6),
    moved(raised(wall, 28.4), 0, 0, 1.6),
    moved(raised(across, 22), 0, 0, 1.6),
    moved(raised(along, 22), 0, 0, 1.6),
  );
}

function lid(): Soup {
  // The box is open from 2 to 78 across and the rim runs from 2.3 to 77.7, a play of 0.3 on each
  // side. Change the two together.
  const rim = pierced(rounded(2.3, 2.3, 75.4, 51.4, 4), rounded(4, 4, 72, 48, 3));
  const grip = pierced(rounded(30, 23, 20, 10, 5), rounded(32, 25, 16, 6, 3));
  return part(
    raised(rounded(0, 0, 80, 56, 6), 2.4, 0.6),
    moved(raised(rim, 4), 0, 0, 2.4),
    moved(raised(grip, 2), 0, 0, 2.4),
  );
}

function gear(teeth: number, radius: number, holes: number): Soup {
  const wheel = pierced(
    toothed(teeth, radius - 4, radius),
    disc(0, 0, 4),
    ...Array.from({ length: holes }, (_, i) => {
      const angle = (i / holes) * Math.PI * 2;
      // For radius 30 the holes centre at 15.6 and are 6 in radius, so they span 9.6 to 21.6:
      // clear of the hub at 8 and of the tooth valleys at 26. A count of 0 adds none.
      const away = radius * 0.52;
      return disc(away * Math.cos(angle), away * Math.sin(angle), radius * 0.2);
    }),
  );
  const hub = pierced(disc(0, 0, 8), disc(0, 0, 4));
  return part(raised(wheel, 7, 0.6), moved(raised(hub, 5, 0.6), 0, 0, 7));
}

function vase(): Soup {
  const outside = Array.from({ length: 49 }, (_, i) => {
    const t = i / 48;
    return [25 + 12 * Math.sin(t * 5.4 + 0.1) - 2 * t, t * 110] as const;
  });
  // The inner wall is the outer one drawn in by 2. Points up to height 2.5 are dropped to make way
  // for the floor at 2.4, and the order is reversed so that the profile runs up outside and back
  // down inside.
  const inside = outside
    .map(([r, z]) => [r - 2, z] as const)
    .filter(([, z]) => z > 2.5)
    .reverse();
  const whole = spun([[0, 0], ...outside, ...inside, [0, 2.4]], 160);
  return part(
    bent(whole, (x, y, z) => {
      const r = Math.hypot(x, y);
      const angle = Math.atan2(y, x);
      // Ten flutes that twist with height, by about 22 degrees over the 110. The last factor fades
      // them towards the axis: at radius 6 they are half as deep, so the floor's middle is left
      // almost undisturbed.
      const wave = 1 + 0.07 * Math.cos(10 * angle + z * 0.035) * Math.min(1, r / 12);
      return [x * wave, y * wave];
    }),
  );
}

function bracket(): Soup {
  const leg = pierced(
    rounded(0, 0, 30, 60, 4),
    disc(7, 32, 2.2),
    disc(23, 32, 2.2),
    disc(15, 54, 2.2),
  );
  const side = polygon([
    [0, 0],
    [50, 0],
    [50, 5],
    [5, 50],
    [0, 50],
  ]);
  const flat = raised(leg, 5, 0.8);
  const up = transformed(raised(leg, 5, 0.8), [1, 0, 0, 0, 0, 0, 1, 0, 0, 1, 0, 0]);
  // Swapping y and z above mirrors the leg, which would turn its triangles inside out; mirroring x
  // undoes that. The leg's outline is symmetrical about x = 15, so 30 - x leaves its form as it
  // was.
  const flipped = transformed(up, [-1, 0, 0, 30, 0, 1, 0, 0, 0, 0, 1, 0]);
  // The rib is 4 thick and begins at 13, so it stands in the middle of the 30 wide legs. The two
  // shifts of 5 set it into the corner, just past the thickness of both.
  const rib = transformed(raised(side, 4), [0, 0, 1, 13, 1, 0, 0, 5, 0, 1, 0, 5]);
  return part(flat, flipped, rib);
}

function phoneStand(): Soup {
  // Drawn from the side, so the 62 it is raised by becomes the stand's width. The groove's floor
  // runs from 57 to 69 at height 7, behind a lip that rises to 16.
  const profile = polygon([
    [0, 0],
    [74, 0],
    [76, 4],
    [76, 16],
    [70, 16],
    [69, 7],
    [57, 7],
    [26, 82],
    [20, 80],
    [47, 12],
    [44, 6],
    [6, 6],
    [0, 4],
  ]);
  return part(upright(raised(profile, 62, 1.2)));
}

function clip(): Soup {
  const bow = (radius: number) =>
    Array.from({ length: 41 }, (_, i) => {
      // Runs from -50 to 230 degrees in steps of 7, which leaves a gap of 80 degrees in the ring.
      const angle = ((i * 7 - 50) * Math.PI) / 180;
      return [radius * Math.cos(angle), radius * Math.sin(angle)] as const;
    });
  // The inner arc is reversed so that the outline goes round the band without crossing itself.
  const open = polygon([...bow(8), ...bow(5.4).reverse()]);
  const foot = pierced(rounded(-30, -10, 24, 20, 4), disc(-20, 0, 2.2));
  return part(raised(open, 12, 0.5), raised(foot, 4, 0.6));
}

function pot(): Soup {
  // The profile stays at least 4 from the axis and closes on its first point, which leaves a round
  // hole through the floor. The saucer's profile starts and ends on the axis instead and comes out
  // solid.
  const body = spun(
    [
      [4, 0],
      [30, 0],
      [31, 1.5],
      [39, 58],
      [43, 58],
      [43.5, 59],
      [43.5, 70],
      [42.5, 71],
      [40, 71],
      [36.5, 56],
      [28.5, 3],
      [4, 3],
      [4, 0],
    ],
    96,
  );
  return part(body);
}

function saucer(): Soup {
  return part(
    spun(
      [
        [0, 0],
        [38, 0],
        [48, 12],
        [49, 14],
        [46.5, 14],
        [37, 2.4],
        [0, 2.4],
      ],
      96,
    ),
  );
}

function rook(): Soup {
  const body = spun([
    [0, 0],
    [15, 0],
    [15.5, 1],
    [15.5, 4.5],
    [12.5, 7],
    [13, 8.5],
    [9.5, 13],
    [8.2, 22],
    [8, 34],
    [11, 38],
    [12, 39],
    [12, 44],
    [0, 44],
  ]);
  const merlons = around(6, (degrees) => {
    const piece = pierced(disc(0, 0, 12), disc(0, 0, 8.5));
    // Keeps the outline's points within 0.36 radians of the x axis, about 20 degrees to either
    // side, so six merlons leave gaps between them. Sorting by y puts the arc in order, and the
    // same arc at 0.7 of its size, reversed, closes the piece.
    const wedge = piece
      .getPoints(72)
      .filter(({ x, y }) => Math.abs(Math.atan2(y, x)) <= 0.36)
      .sort((a, b) => a.y - b.y)
      .map(({ x, y }) => [x, y] as const);
    const inside = [...wedge].reverse().map(([x, y]) => [x * 0.7, y * 0.7] as const);
    return moved(turnedZ(raised(polygon([...wedge, ...inside]), 6), degrees), 0, 0, 44);
  });
  return part(body, ...merlons);
}

function knob(): Soup {
  const grip = polygon(
    [...Array(144)].map((_, i) => {
      const angle = (i / 144) * Math.PI * 2;
      // Twelve ridges from 144 points, 12 points to each; the radius swings between 16.8 and 19.2.
      const r = 18 + 1.2 * Math.cos(angle * 12);
      return [r * Math.cos(angle), r * Math.sin(angle)] as const;
    }),
  );
  const mark = rounded(-1, 6, 2, 10, 0.9);
  return part(
    raised(pierced(disc(0, 0, 22), disc(0, 0, 3)), 3, 0.6),
    moved(raised(pierced(grip, disc(0, 0, 3)), 15, 1.4), 0, 0, 3),
    moved(raised(mark, 1), 0, 0, 18),
  );
}

function coaster(): Soup {
  const corner = (radius: number, x: number, y: number, turn = 0) =>
    polygon(
      [...Array(6)].map((_, i) => {
        const angle = ((i * 60 + turn) * Math.PI) / 180;
        return [x + radius * Math.cos(angle), y + radius * Math.sin(angle)] as const;
      }),
    );
  const holes = [];
  const step = 11.4;
  for (let q = -3; q <= 3; q++) {
    for (let r = -3; r <= 3; r++) {
      // The two indexes run along axes 60 degrees apart, so the full grid would be a rhombus. This
      // cuts its two far corners off, leaving a hexagon of 37 holes out of 49.
      if (Math.abs(q + r) > 3) continue;
      // The turn of 30 degrees sets flat sides towards the neighbours. Centres 11.4 apart then
      // leave walls of about 2 between the holes.
      holes.push(corner(5.4, step * (q + r / 2), step * r * Math.sin(Math.PI / 3), 30));
    }
  }
  const edge = pierced(corner(47, 0, 0), corner(44, 0, 0));
  return part(raised(pierced(corner(47, 0, 0), ...holes), 3), moved(raised(edge, 2), 0, 0, 3));
}

function rocket(): Soup {
  const body = spun([
    [0, 4],
    [7, 4],
    [8, 7],
    [11.5, 22],
    [12, 34],
    [10.5, 50],
    [6.5, 66],
    [2.5, 76],
    [0, 79],
  ]);
  // The fins reach down to 0 while the body begins at 4, so the rocket stands on its fins.
  const fin = polygon([
    [6, 8],
    [20, 0],
    [23, 0],
    [22, 16],
    [11, 32],
  ]);
  const fins = around(4, (degrees) =>
    turnedZ(moved(upright(raised(fin, 3, 0.5)), 0, 1.5, 0), degrees),
  );
  // Lays the rod along y at height 46, above the fins, which end at 32. Its zero lands at 10.6
  // from the axis, just within the hull's radius there of about 10.9, so that it joins the body.
  const window = transformed(rod(4.2, 2.4), [1, 0, 0, 0, 0, 0, -1, -10.6, 0, 1, 0, 46]);
  return part(body, ...fins, window);
}

function handle(): Soup {
  const grip = polygon([
    [0, 0],
    [12, 0],
    [12, 18],
    [20, 26],
    [92, 26],
    [100, 18],
    [100, 0],
    [112, 0],
    [112, 22],
    [98, 36],
    [14, 36],
    [0, 22],
  ]);
  return part(raised(grip, 12, 1.6));
}

function toolRack(): Soup {
  // The radii repeat as 3, 5 and 7, with centres 22 apart; even a 5 beside a 7 keeps 10 of
  // material between them.
  const holes = [...Array(6)].map((_, i) => disc(16 + i * 22, 16, 3 + (i % 3) * 2));
  const shelf = pierced(rounded(0, 0, 142, 30, 5), ...holes);
  const back = pierced(rounded(0, 0, 142, 42, 5), disc(12, 30, 2.4), disc(130, 30, 2.4));
  // The shelf, 30 deep, is moved back by as much, so that its edge ends at y = 0, where the
  // upright back meets it.
  return part(
    moved(raised(shelf, 4, 0.6), 0, -30, 0),
    moved(upright(raised(back, 4, 0.6)), 0, 4, 0),
  );
}

/** Things people print, made here so that the program carries nobody's models. */
export const DEMO_PARTS: readonly DemoPart[] = [
  { key: "hook", name: "Coat hook.stl", shape: hook },
  { key: "box", name: "Screw box.stl", shape: box },
  { key: "lid", name: "Screw box lid.stl", shape: lid },
  { key: "gear", name: "Gear 24 teeth.stl", shape: () => gear(24, 30, 5) },
  { key: "pinion", name: "Gear 12 teeth.stl", shape: () => gear(12, 17, 0) },
  { key: "vase", name: "Fluted vase.stl", shape: vase },
  { key: "bracket", name: "Shelf bracket.stl", shape: bracket },
  { key: "stand", name: "Phone stand.stl", shape: phoneStand },
  { key: "clip", name: "Cable clip.stl", shape: clip },
  { key: "pot", name: "Herb pot.stl", shape: pot },
  { key: "saucer", name: "Herb pot saucer.stl", shape: saucer },
  { key: "rook", name: "Chess rook.stl", shape: rook },
  { key: "knob", name: "Oven knob.stl", shape: knob },
  { key: "coaster", name: "Honeycomb coaster.stl", shape: coaster },
  { key: "rocket", name: "Little rocket.stl", shape: rocket },
  { key: "handle", name: "Drawer handle.stl", shape: handle },
  { key: "rack", name: "Screwdriver rack.stl", shape: toolRack },
];
